import { addressIdentity } from '../../shared/website-address.ts';
import { fewAtATime } from '../base/few-at-a-time.ts';
import type { WorkPlace } from './tool.ts';

const LINK = /<a\b[^<>]*?\shref\s*=\s*["']?([^"'\s<>]+)/gi;
const MOST = 150;

/**
 * Which of a page's links to the same website lead to an error. What has a "?" may put something into a cart, and is left
 * alone.
 */
export async function brokenLinks({ services }: WorkPlace, page: URL, text: string) {
  const links = new Set<string>();
  for (const [, address = ''] of text.matchAll(LINK)) {
    const link = URL.parse(address.replaceAll('&amp;', '&'), page);
    const isOwn = link && addressIdentity(link.origin) === addressIdentity(page.origin);
    if (isOwn && !link.search && !/^\/wp-(admin|login)/.test(link.pathname))
      links.add(link.pathname);
  }
  const signal = AbortSignal.timeout(80_000);
  const broken: string[] = [];
  let seen = 0;
  await fewAtATime([...links].slice(0, MOST), async (path) => {
    const status = await services.servers.visit(new URL(path, page), signal).then(
      (answer) => {
        answer.destroy();
        return answer.statusCode ?? 0;
      },
      () => 'no answer',
    );
    if (signal.aborted) return;
    seen++;
    if (status === 'no answer' || Number(status) >= 400) broken.push(`${status} ${path}`);
  });
  return { ownLinks: links.size, ofTheseSeen: seen, broken };
}
