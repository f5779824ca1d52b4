import { hashOf } from '../../shared/hash.ts';
import { FIGMA } from '../../shared/outside-origins.ts';

/** The tools of Figma that only read. Codex is given no others. */
export const figmaReads: readonly string[] = [
  'whoami',
  'get_metadata',
  'get_design_context',
  'get_variable_defs',
  'get_screenshot',
];

/** The name by which Codex keeps the access of one person in one workspace. */
export const serviceAlias = (provider: string, userId: string, orgId: string) =>
  `trellane_${provider}_${hashOf(JSON.stringify([userId, orgId])).slice(0, 32)}`;

/** Only Figma's own sign-in page is opened, and only for an attempt that nobody else can finish. */
export function serviceAuthorizationUrl(link: string): string {
  const url = URL.canParse(link) ? new URL(link) : undefined;
  if (
    url?.origin !== FIGMA ||
    url.pathname !== '/oauth/mcp' ||
    url.username ||
    url.password ||
    !url.searchParams.get('state') ||
    !url.searchParams.get('code_challenge')
  )
    throw new Error('The provider returned an unsupported sign-in link.');
  return url.href;
}
