/** By the app where it is there: its window has no clipboard of its own. */
export const copyPublicKey = (publicKey: string) =>
  window.trellane?.copyPublicKey(publicKey) ?? navigator.clipboard.writeText(publicKey);
