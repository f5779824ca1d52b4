/** The file that a link in the file at `path` leads to; nothing when it leads elsewhere. */
export function contextLink(path: string, href: string): string | null {
  if (/^([#/]|[a-z][a-z0-9+.-]*:|$)/i.test(href)) return null;
  const parts = path.split('/').slice(0, -1);
  for (const part of href.replace(/[#?].*$/s, '').split('/')) {
    if (part === '..') {
      if (parts.pop() === undefined) return null;
    } else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts.join('/') || null;
}
