import { constants } from 'node:fs';
import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';
import { safeSourcePath } from './paths.ts';

const MOST_FILES = 1000;
const MOST_FILE_BYTES = 4_000_000;
const MOST_BYTES = 16 * 1024 * 1024;
const MOST_LISTED = 30;
const LONGEST_LISTED = 200;
const HEADER_CHARACTERS = 8192;

const DEPENDENCIES = 'Installed dependencies, which can be reinstalled';

/** What never belongs into a repository, by its name in lower case. The first one that fits counts. */
const leftOutRules: readonly (readonly [reason: string, names: RegExp])[] = [
  [DEPENDENCIES, /^node_modules$/],
  [
    'Files that can hold passwords, tokens or keys',
    /^(\.env|wp-config|\.htpasswd|id_(rsa|dsa|ecdsa|ed25519))|^(\.npmrc|\.yarnrc(\.yml)?|\.netrc|\.git-credentials|\.ftpconfig|\.ftppass|auth\.json|sftp(-config)?\.json)$|\.(pem|key|p12|pfx|ppk)$/,
  ],
  ['Uploaded media', /^uploads$/],
  [
    'Logs and leftover system files',
    /^(error_log|php_errorlog|\.ds_store|thumbs\.db|desktop\.ini|__macosx)$|^\._|\.(log(\.\d+)?|swo|swp)$/,
  ],
  [
    'Databases, archives and backup copies',
    /^[._]?(backups?|bak)$|\.(sql|sqlite3?|db|zip|tar|gz|tgz|bz2|xz|7z|rar|bak|backup|old|orig)$|~$/,
  ],
  ['Version history and tool folders', /^\.(git|svn|trellane|brightfen|claude)$/],
];

interface ThemeFile {
  path: string;
  /** In Base64. */
  content: string;
  executable: boolean;
}

/** The editable source of a theme folder, and what was left out of it and why. */
export async function themeSourceFiles(cwd: string, relative: string, signal: AbortSignal) {
  const notThere = () =>
    new SafeToolError('Choose a theme folder inside this private website workspace.');
  if (!safeSourcePath(relative)) throw notThere();
  const root = join(cwd, relative);
  for (const folder of [cwd, root]) {
    const real = await realpath(folder).catch(() => {
      throw notThere();
    });
    if (real !== resolve(folder))
      throw new SafeToolError(
        'Linked source folders cannot be imported; existing files were preserved.',
      );
  }
  if (!(await lstat(root)).isDirectory()) throw notThere();

  const files: ThemeFile[] = [];
  const leftOut = new Map<string, { count: number; paths: string[] }>();
  let bytes = 0;

  async function walk(prefix: string) {
    // By code units, so that every system walks alike.
    const names = (await readdir(join(root, prefix))).sort();
    const hasPackages = !prefix && names.some((name) => name.toLowerCase() === 'composer.json');
    for (const name of names) {
      signal.throwIfAborted();
      const path = `${prefix}${name}`;
      const entry = await lstat(join(root, path));
      const lower = name.toLowerCase();
      const reason =
        hasPackages && lower === 'vendor'
          ? DEPENDENCIES
          : leftOutRules.find(([, pattern]) => pattern.test(lower))?.[0];
      if (reason) {
        const known = leftOut.get(reason) ?? { count: 0, paths: [] };
        leftOut.set(reason, known);
        known.count++;
        if (known.paths.length < MOST_LISTED && path.length < LONGEST_LISTED)
          known.paths.push(entry.isDirectory() ? `${path}/` : path);
        continue;
      }
      if (!safeSourcePath(path)) throw new SafeToolError('Unsupported theme source path.');
      if (entry.isSymbolicLink() || (entry.isFile() && entry.nlink > 1))
        throw new SafeToolError('Linked theme source cannot be imported.');
      if (entry.isDirectory()) {
        await walk(`${path}/`);
        continue;
      }
      bytes += entry.size;
      if (
        !entry.isFile() ||
        entry.size > MOST_FILE_BYTES ||
        bytes > MOST_BYTES ||
        files.length >= MOST_FILES
      )
        throw new SafeToolError(
          'Select the editable theme source without dependencies, uploads or backups.',
        );
      const flag = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);
      const content = await readFile(join(root, path), { flag, signal });
      if (content.length !== entry.size)
        throw new SafeToolError('Theme source changed during capture. Inspect it before retrying.');
      const executable = (entry.mode & 0o111) !== 0;
      files.push({ path, content: content.toString('base64'), executable });
    }
  }

  await walk('');
  const style = files.find(({ path }) => path === 'style.css')?.content ?? '';
  const header = Buffer.from(style, 'base64').toString().slice(0, HEADER_CHARACTERS);
  if (!/Theme Name\s*:/i.test(header))
    throw new SafeToolError('Choose the actual verified WordPress theme directory.');
  signal.throwIfAborted();
  const reasons = [...new Set(leftOutRules.map(([reason]) => reason))].flatMap((reason) => {
    const found = leftOut.get(reason);
    return found ? [{ reason, ...found }] : [];
  });
  const total = reasons.reduce((sum, { count }) => sum + count, 0);
  return { files, leftOut: { total, reasons } };
}

interface ThemeImport {
  /** The conversation's workspace folder, and the theme's below it. */
  cwd: string;
  path: string;
  runId?: string;
  endpoint: string;
  api: CloudCall;
  signal: AbortSignal;
}

/** Starts the website's repository with a theme that an agent has verified. */
export async function importThemeSource(options: ThemeImport) {
  const { cwd, path, runId, endpoint, api, signal } = options;
  const { files, leftOut } = await themeSourceFiles(cwd, path, signal);
  const { revision } = websiteSourceRequests.seedState.answer.parse(
    await api(`${endpoint}/seed-state`),
  );
  signal.throwIfAborted();
  const answer = await api(`${endpoint}/seed`, 'POST', {
    revision,
    files,
    ...(runId && { runId }),
  });
  return { ...Object(answer), leftOut };
}
