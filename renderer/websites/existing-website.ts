/** The website has an entry in the workspace already, which is offered instead. */
export class ExistingWebsite extends Error {
  readonly siteId: string;

  constructor(sentence: string, siteId: string) {
    super(sentence);
    this.siteId = siteId;
  }
}
