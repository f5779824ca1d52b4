/** By which two addresses are the same website's, whatever their scheme, and with or without "www.". */
export function addressIdentity(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  return `${url.hostname.replace(/^www\./, '')}:${url.port}${url.pathname.replace(/\/$/, '')}`;
}
