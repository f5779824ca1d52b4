/** The document that a link in the document at `path` leads to; nothing when it leads elsewhere. */
export function linkedDocument(path: string, target: string): string | undefined {
  if (/^([#/]|[a-z][a-z0-9+.-]*:|$)/i.test(target)) return undefined;
  const parts = path.split('/').slice(0, -1);
  for (const part of target.replace(/[#?].*$/s, '').split('/')) {
    if (part === '..') {
      if (!parts.pop()) return undefined;
    } else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts.join('/') || undefined;
}
