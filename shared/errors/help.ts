// The window looks these sentences up in the message catalogue to show them in the person's language.

export const unknownFailure =
  'Trellane could not complete this request. Check whether it finished before trying again. If it keeps failing, contact support.';
export const pendingSignIn =
  'A sign-in is already running. Complete it in your browser, or choose Cancel sign-in and try again.';
export const notReached = 'Trellane could not be reached. Check your connection and try again.';
export const didNotAnswer =
  'Trellane did not answer in time. The action may still finish, so check its result before trying again.';
const noContextAccess =
  'Trellane cannot load this context repository. Check your workspace access, then choose Retry to check access again. Your local files are kept.';

/** What to do about a known technical text; the whole text must be equal. */
export const help: ReadonlyMap<string, string> = new Map([
  ['Finish or cancel the current sign-in first.', pendingSignIn],
  ['The request failed.', unknownFailure],
  ['Something went wrong.', unknownFailure],
  ['Failed to fetch', notReached],
  ['Access to this repository is no longer available.', noContextAccess],
  [
    'Repository access is no longer available. Local files remain on this computer.',
    noContextAccess,
  ],
  [
    'Ask the repository administrator for write access.',
    'Your GitHub account has Read access to this repository. Trellane needs Write access to save website changes. Ask the repository owner for Write access, then check again.',
  ],
  [
    'Connect your own GitHub account and verify access to the prepared repository before starting work.',
    'Repository access has not been verified for your account. Open Get started to check your GitHub access. Trellane needs Write access to save website changes.',
  ],
  [
    'You do not have access to manage this website.',
    'Your workspace role does not allow changes to this website. Ask a workspace owner or administrator for editing access.',
  ],
  [
    'Could not verify Claude Code login',
    'Trellane could not confirm your Claude sign-in. Choose Connect to sign in and check again.',
  ],
  [
    'Sign-in timed out. Try again.',
    'Claude sign-in timed out. Choose Connect and finish signing in in your browser.',
  ],
  [
    'Claude Code sign-in did not complete.',
    'Claude sign-in did not finish. Choose Connect and complete the browser sign-in. If no page opens, contact support.',
  ],
  [
    'Claude Code sign-in could not start.',
    'Trellane could not start Claude sign-in on this computer. Choose Connect to try again. If it still fails, contact support.',
  ],
  [
    'ChatGPT sign-in timed out. Try again.',
    'ChatGPT sign-in timed out. Choose Connect and finish signing in in your browser.',
  ],
  [
    'ChatGPT sign-in did not complete.',
    'ChatGPT sign-in did not finish. Choose Connect and complete the browser sign-in.',
  ],
  [
    'Connection setup timed out. Try Connect again.',
    'Installing the AI connection software timed out. Check your internet connection, then choose Connect to try again.',
  ],
  [
    'Connection setup did not finish. Try Connect again.',
    'The AI connection software could not be installed. Choose Connect to try again. If it still fails, contact support.',
  ],
  [
    'Could not download the connection software. Try again.',
    'Trellane could not download the AI connection software. Check your internet connection, then choose Connect to try again.',
  ],
]);
