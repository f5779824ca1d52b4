/** The website has an entry in the workspace already, which is offered instead. */
export class ExistingWebsite extends Error {
  readonly siteId: string;

  constructor(sentence: string, siteId: string) {
    super(sentence);
    this.siteId = siteId;
  }
}

/** The website is connected once the person allows a new password for its server account. */
export class NewPasswordNeeded extends Error {}

interface Refusal {
  error?: string | undefined;
  existing?: string | undefined;
  asks?: 'new-password' | undefined;
}

/** Why a website was not connected, as a failure that says what can be done about it. */
export function notConnected({ error, existing, asks }: Refusal, otherwise: string): Error {
  if (error && existing) return new ExistingWebsite(error, existing);
  return asks ? new NewPasswordNeeded(error) : new Error(error || otherwise);
}
