import { App, Octokit, RequestError } from 'octokit';
import { Refusal } from '../../http/refusal.ts';

/** What GitHub gives a team that makes a GitHub App there. */
export interface GitHubAppSettings {
  id: string;
  privateKey: string;
  clientId: string;
  clientSecret: string;
  /** Another GitHub than github.com, such as one of the team's own. */
  address?: string | undefined;
}

const PATIENCE = 10_000;
/** GitHub runs these itself. A team's own server has its interface below its pages. */
const HOSTED = /^https:\/\/(github|[\w-]+\.ghe)\.com$/;

const BUSY =
  'GitHub could not check repository access right now. Your connection was kept. Try again shortly.';

export const busy = () => new Refusal(503, BUSY);

export type GitHubClient = ReturnType<typeof gitHubClient>;

/** Speaks to GitHub in the name of the App, of one of its installations, or of a person. */
export function gitHubClient({
  id,
  privateKey,
  clientId,
  clientSecret,
  address,
}: GitHubAppSettings) {
  const web = new URL(address ?? 'https://github.com').origin;
  // People wait for the answer: whoever meets a limit says so at once.
  const Client = Octokit.defaults({
    baseUrl: HOSTED.test(web) ? web.replace('://', '://api.') : `${web}/api/v3`,
    throttle: { enabled: false },
    retry: { enabled: false },
    log: { debug() {}, info() {}, warn() {}, error() {} },
    request: {
      fetch: (place: string, request: RequestInit) =>
        fetch(place, { ...request, signal: AbortSignal.timeout(PATIENCE) }),
    },
  });
  const app = new App({
    appId: id,
    // A setting can't hold lines.
    privateKey: privateKey.replaceAll('\\n', '\n'),
    oauth: { clientId, clientSecret },
    Octokit: Client,
  });
  const holding = (token: string) => new Client({ auth: token });
  return {
    /** Where people read and sign in. */
    web,
    clientId,
    app: app.octokit,
    /** The same, also for addresses that GitHub's description of its interface leaves out. */
    async asApp() {
      const { token } = (await app.octokit.auth({ type: 'app' })) as { token: string };
      return holding(token);
    },
    sign: app.oauth,
    person: holding,
    installation: holding,
  };
}

export const isStatus = (error: unknown, ...statuses: number[]): error is RequestError =>
  error instanceof RequestError && statuses.includes(error.status);

/** Git was told what the interface says with a 401. */
export const refusedToken = () =>
  new RequestError('GitHub refuses the token.', 401, {
    request: { method: 'GET', url: '', headers: {} },
  });

/** Somebody has used up what GitHub answers in an hour or a moment. The latter may be told by words alone. */
const isLimit = (error: unknown) =>
  isStatus(error, 403, 429) &&
  (error.status === 429 ||
    error.response?.headers['x-ratelimit-remaining'] === '0' ||
    error.response?.headers['retry-after'] !== undefined ||
    /rate limit/i.test(error.message));

/** The account has to show GitHub a session at its organisation. */
export const wantsSingleSignOn = (error: unknown) =>
  isStatus(error, 403) && error.response?.headers['x-github-sso'] !== undefined;

/** Nothing where GitHub has none of it, or not for the asker; a sentence where it does not tell in this moment. */
export async function unlessMissing<Answer>(asked: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await asked;
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (isLimit(error) || (error instanceof RequestError && error.status >= 500)) throw busy();
    if (isStatus(error, 403, 404, 410, 451) && !wantsSingleSignOn(error)) return undefined;
    throw error;
  }
}

/** Nothing where GitHub does not take what a person has brought, which may be old, used or made up. */
export async function unlessRefused<Answer>(asked: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await asked;
  } catch (error) {
    const { error: reason } = Object(isStatus(error, 400) && error.response?.data);
    if (reason === 'bad_verification_code' || reason === 'bad_refresh_token') return undefined;
    // Whoever runs the service may have to mend its settings. The error itself holds secrets.
    console.error('GitHub signs nobody in:', error instanceof Error ? error.message : reason);
    throw busy();
  }
}
