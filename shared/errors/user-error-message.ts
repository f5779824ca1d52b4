import { cloudErrorMessage } from './cloud-error-message.ts';
import { help, unknownFailure } from './help.ts';

const technicalDetail = [
  /\n\s*at\s/,
  /^(?:Error|TypeError|SyntaxError|ReferenceError): /,
  // The system's own codes.
  /^(?:E[A-Z]{3,}:|(?:ENOENT|EACCES|EPERM|ECONNREFUSED|ECONNRESET|ETIMEDOUT)\b)/,
  // What a schema says of a value.
  /^\s*\[\s*\{/,
];

/** Turns any failure into one English sentence that a person can act on. */
export function userErrorMessage(error: unknown): string {
  const text = cloudErrorMessage(error, unknownFailure);
  const guidance = help.get(text);
  if (guidance) return guidance;
  return technicalDetail.some((pattern) => pattern.test(text)) ? unknownFailure : text;
}
