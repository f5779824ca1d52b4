import { z } from 'zod';
import type { ExplorationStep } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { storableText } from '../../http/body.ts';
import type { Services } from '../../http/route.ts';
import { quoted, reasonIn, type ServerSignIn } from '../../website-server/index.ts';
import program from './survey.py?raw';

/** The desktop waits 20 seconds for the answer. */
const LIMIT = 12_000;

const text = z.string().transform(storableText);

/** What a web server answers for, as its configuration says. */
const route = z.object({
  family: text,
  configFile: text,
  names: z.array(text),
  /** Nothing when it leads to no folder that can be read. */
  root: text.nullable(),
  ports: z.array(z.number().int().min(0).max(65_535)),
  secure: z.boolean(),
  markers: z.array(text),
});
export type Route = z.infer<typeof route>;

const folder = z.object({
  home: text,
  path: text,
  markers: z.array(text),
  folders: z.array(text),
});
export type Folder = z.infer<typeof folder>;

const notices = z.array(text);
const survey = z.union([
  folder.extend({ notices }),
  z.object({ routes: z.array(route), notices }),
  z.object({ notices }),
]);
export type Survey = z.infer<typeof survey>;

/** Reads one place on a server. What could not be read is named. */
export async function surveyServer(
  { servers }: Pick<Services, 'servers'>,
  signIn: ServerSignIn,
  observation: NonNullable<ExplorationStep['observation']>,
): Promise<Survey> {
  const { exitCode, stdout, stderr } = await servers.run(
    { signIn, folder: '.', php: '' },
    {
      command: `command -v python3 >/dev/null || exit 127
LC_ALL=C.UTF-8 PYTHONUTF8=1 python3 -c ${quoted(program)} ${quoted(JSON.stringify(observation))}`,
      limit: LIMIT,
      mostBytes: 1024 * 1024,
    },
  );
  const read = exitCode === 0 ? survey.safeParse(parsedJson(stdout)).data : undefined;
  if (read) return read;
  const reason = reasonIn(stderr) || 'no answer';
  return { notices: [exitCode === 127 ? NO_PYTHON : `unreadable: ${reason}`] };
}

const NO_PYTHON = 'python-missing: the server has no Python 3, which this observation needs.';
