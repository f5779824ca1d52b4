import { ownedCopy, t } from '../language/index.ts';

/** What the cloud service says of Figma, to the character. */
const SENTENCES: readonly string[] = [
  'Figma’s request limit was reached. Try again later.',
  'Reconnect Figma to renew your access.',
  'Connect Figma to read a design.',
  'Figma denied access. Check the account and file permissions, or reconnect Figma.',
  'This Figma file or frame is unavailable to your account.',
  'This frame no longer exists in the Figma file.',
  'This design is too large. Choose a specific frame.',
  'Paste a Figma design file or frame link.',
  'Workspace membership is required to manage connectors.',
  'Figma connection is not available yet.',
];

/** Says why a request about the person's Figma failed. Any other reason means nothing to them. */
export const connectorError = (error: unknown): string =>
  error instanceof Error && SENTENCES.includes(error.message)
    ? ownedCopy(error.message)
    : t('connections.clientTheFigmaRequestCouldNotBe');
