/** The company that runs this installation. The build inserts the values of operator.json. */
declare const __OPERATOR__: {
  /** The legal name of the company. */
  readonly company: string;
  readonly taxNumber: string;
  readonly taxCode: string;
  readonly registrationNumber: string;
  /** The postal address of the company. */
  readonly address: string;
  /** The public web address of this installation. */
  readonly site: string;
  /** Another HTTPS address of the same site. */
  readonly otherSite: string;
  /** The address for reviewers; "" when there is none. */
  readonly reviewOrigin: string;
  /** The e-mail address of the support. */
  readonly supportMail: string;
  readonly supportPhone: string;
  /** The address of a map search, which takes the query parameter `text`. */
  readonly mapSearch: string;
  /** The public register of medical licences. */
  readonly licenceRegister: string;
};
