const MESSAGES = {
  revision_conflict:
    'Someone changed this connector since the proposal. Check its status and propose again.',
  account_not_found:
    'That account is no longer connected to this workspace. Choose another account, or reconnect it under Connectors.',
  resource_not_found:
    'That property is no longer in the account’s current list. List the properties again and propose one of them.',
  no_resources:
    'This connector keeps references instead of one property. Propose the account without a property.',
  site_edit_required:
    'The person can see this website’s connector settings but not change them. An owner or admin, or an editor or support teammate with all websites, changes them.',
  site_disabled:
    'This website is disabled. Restore it under Connections before changing its connectors.',
  site_not_found: 'This website is not available to the person.',
  unknown_connector: 'This connector is not available for this website.',
  access_required: 'Sign in again with an account that has access to this workspace.',
  not_listed:
    'This connector is not available for this website: no connected workspace account and no saved setting.',
  account_reconnect:
    'That account needs reconnecting under Connectors before a website can use it.',
  account_changed:
    'That account was reconnected while its list was loading. List the properties again.',
  resource_required: 'Choose one property from connector_list_resources for this connector.',
  proposal_missing: 'There is no pending proposal with this ID. Propose the account again.',
  proposal_superseded:
    'A newer proposal replaced this one. Confirm the newer one, or propose again.',
  proposal_expired: 'This proposal expired. Check the status and propose again.',
  confirmation_required:
    'Ask the person first. Confirm only after they say yes to this proposal in a later message.',
  unavailable:
    'Connector settings could not be reached. Try again, or ask the person to open the Connectors tab of Website settings.',
} as const;
type RefusalCode = keyof typeof MESSAGES;

export const isRefusalCode = (code: unknown): code is RefusalCode =>
  typeof code === 'string' && Object.hasOwn(MESSAGES, code);

/** Ends a tool's work with a reason that the agent can act on. */
export class Refusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode) {
    super(MESSAGES[code]);
    this.code = code;
  }
}

/** What the agent reads of a refusal, whoever has refused. */
export function failure(code: unknown) {
  const known = isRefusalCode(code) ? code : 'unavailable';
  return { error: { code: known, message: MESSAGES[known] } };
}
