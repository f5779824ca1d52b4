import { type LabelKey, translate } from '../texts/index.ts';

const english = (key: LabelKey) => translate('en', key);

export const unknownFailure = english('common.errorHelpUnknownFailure');
export const pendingSignIn = english('common.errorHelpPendingSignIn');
export const notReached = english('common.ownedTrellaneCouldNotBeReachedCheck74');
export const diskIsFull = english('common.errorHelpDiskFull');
export const certificateNotTrusted = english('common.errorHelpCertificate');
export const proxyInTheWay = english('common.errorHelpProxy');
/** What on this computer, or around it, has kept a request from its goal; nothing where that isn't the reason. */
export const obstacleOf = (error: unknown) =>
  [certificateNotTrusted, proxyInTheWay].find(
    (sentence) => error instanceof Error && error.message === sentence,
  );
export const didNotAnswer = english('common.ownedTrellaneDidNotAnswerInTime75');

const guidance: [technicalText: string, sentence: LabelKey][] = [
  ['Finish or cancel the current sign-in first.', 'common.errorHelpPendingSignIn'],
  ['The request failed.', 'common.errorHelpUnknownFailure'],
  ['Something went wrong.', 'common.errorHelpUnknownFailure'],
  ['Failed to fetch', 'common.ownedTrellaneCouldNotBeReachedCheck74'],
  ['Access to this repository is no longer available.', 'common.errorHelpContextAccess'],
  [
    'Repository access is no longer available. Local files remain on this computer.',
    'common.errorHelpContextAccess',
  ],
  ['Ask the repository administrator for write access.', 'common.errorHelpGithubReadOnly'],
  [
    'Connect your own GitHub account and verify access to the prepared repository before starting work.',
    'common.errorHelpGithubUnverified',
  ],
  ['You do not have access to manage this website.', 'common.errorHelpWebsiteRole'],
  ['Could not verify Claude Code login', 'common.errorHelpClaudeUnverified'],
  ['Sign-in timed out. Try again.', 'common.errorHelpClaudeTimeout'],
  ['Claude Code sign-in did not complete.', 'common.errorHelpClaudeIncomplete'],
  ['Claude Code sign-in could not start.', 'common.errorHelpClaudeStart'],
  ['ChatGPT sign-in timed out. Try again.', 'common.errorHelpChatgptTimeout'],
  ['ChatGPT sign-in did not complete.', 'common.errorHelpChatgptIncomplete'],
  ['Connection setup timed out. Try Connect again.', 'common.errorHelpInstallTimeout'],
  ['Connection setup did not finish. Try Connect again.', 'common.errorHelpInstallFailed'],
  ['Could not download the connection software. Try again.', 'common.errorHelpDownloadFailed'],
];

/**
 * What to do about a known technical text; the whole text must be equal. The sentences are messages of
 * the catalogue, so that the window can show them in the person's language.
 */
export const help: ReadonlyMap<string, string> = new Map(
  guidance.map(([technicalText, sentence]) => [technicalText, english(sentence)]),
);
