/** Who runs this installation: the build puts the values of operator.json here. */
declare const __OPERATOR__: {
  /** The name of the company, as the law has it. */
  readonly company: string;
  readonly taxNumber: string;
  readonly taxCode: string;
  readonly registrationNumber: string;
  /** Where the company is at home. */
  readonly address: string;
  /** The address of the installation for everybody. */
  readonly site: string;
  /** The same site at another host, over HTTPS. */
  readonly otherSite: string;
  /** The address of the review host; "" when there is none. */
  readonly reviewOrigin: string;
  /** Where people write when something is wrong. */
  readonly supportMail: string;
  readonly supportPhone: string;
  /** Where a search on the map opens; it takes `text`. */
  readonly mapSearch: string;
  /** The public register of medical licences. */
  readonly licenceRegister: string;
};
