/** What passwords, keys and tokens look like where somebody has copied them into a text. */
const CREDENTIALS: readonly RegExp[] = [
  /-----BEGIN (?:[A-Z]+ )*PRIVATE KEY-----/,
  /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/,
  /gh[pousr]_[A-Za-z0-9]{30,}/,
  /\b[rs]k_(?:live|test)_[A-Za-z0-9]{16,}\b/,
  /\bsk-[A-Za-z0-9_-]{20,}/,
  /xox[a-z]-[A-Za-z0-9-]{10,}/,
  /\b(?:password|passwd|pwd|secret|token|api[_-]?key) *[:=] *\S{6,}/i,
  /\b(?:bearer|basic)\s+(?=[A-Za-z._~+/=-]*\d)[A-Za-z0-9._~+/=-]{12,}/i,
];

/** Whether a text holds something that lets its reader in somewhere. */
export const holdsCredential = (text: string) => CREDENTIALS.some((form) => form.test(text));
