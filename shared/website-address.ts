/** By which two addresses are the same website's, whatever their scheme, and with or without "www.". */
export function addressIdentity(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  return `${url.hostname.replace(/^www\./, '')}:${url.port}${url.pathname.replace(/\/$/, '')}`;
}

/** Whether somebody has written a website's address, which people often do without its scheme. */
export function isSameAddress(written: string, address: string): boolean {
  const identity = addressIdentity(/^https?:/i.test(written) ? written : `https://${written}`);
  return identity !== '' && identity === addressIdentity(address);
}

/** Whether a text has exactly this address, and no longer one. */
export const namesAddress = (text: string, address: string): boolean =>
  text
    .split(/[\s,;()<>"'“”«»]+/)
    .some((word) => isSameAddress(word.replace(/[.:!?]+$/, ''), address));
