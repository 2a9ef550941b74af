/** Who runs this installation: the build puts the values of operator.json here. */
declare const __OPERATOR__: {
  /** The address of the installation for everybody. */
  readonly site: string;
  /** The address of the review host; "" when there is none. */
  readonly reviewOrigin: string;
  /** Where people write when something is wrong. */
  readonly supportMail: string;
};
