import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import type { LocalSite } from './runtime.ts';
import { boundedJson } from './small-json.ts';

const hostOf = (url: string) => new URL(url).hostname.toLowerCase().replace(/^www\./, '');
const slug = (text: string) => text.toLowerCase().replace(/[^a-z0-9]+/g, '-');

/**
 * How the folders begin that this app has the Local app make for a website. They are host names, too: one that began
 * like the encoded name of "пекарня.укр" would be read as such, and is none.
 */
export const trellaneCopyPrefix = (url: string): string =>
  `${hostOf(url)
    .replace(/[^a-z0-9-]/g, '-')
    .replace(/^(?:xn--)?-*/, '')
    .slice(0, 28)}-trellane-`;

/** Whether a folder has the name that this app gives to its copies of the website. */
export function isTrellaneCopyFolder(folder: string, url: string): boolean {
  const prefix = trellaneCopyPrefix(url);
  return folder.startsWith(prefix) && /^[0-9a-f]{12}$/.test(folder.slice(prefix.length));
}

/** Whether a site of the Local app may be a copy of the website, going by its name or domain. */
export function isNamedLike({ name, domain }: Pick<LocalSite, 'name' | 'domain'>, url: string) {
  const host = hostOf(url);
  const names = [slug(host), slug(host.split('.')[0] ?? '')];
  return (
    names.includes(slug(name)) ||
    isTrellaneCopyFolder(name.toLowerCase(), url) ||
    names.includes(slug(domain.replace(/\.(?:local|test)$/i, '')))
  );
}

const marker = z.object({ websiteId: z.string().min(1).max(200) });

/** The website that a site's folder says it belongs to, if it says so. A marker that can't be read fails. */
export async function markedWebsite(folder: string): Promise<string | undefined> {
  try {
    return marker.parse(await boundedJson(join(folder, 'brightfen-site.json'), 65_536)).websiteId;
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
