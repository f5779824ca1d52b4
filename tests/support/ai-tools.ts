import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import {
  createProviderQuestions,
  createProviderSessions,
  createToolPrograms,
  type ProviderAdapter,
  type ProviderEvent,
  type ProviderRunOptions,
} from '../../main/ai/providers/index.ts';
import { inParts } from '../../main/ai/tool-group/index.ts';
import { chooseDesktopPlatform } from '../../main/platform/index.ts';
import type { ProviderRequest } from '../../shared/runs/index.ts';

/** What `npm start` uses, too. */
const sandboxLauncher =
  process.platform === 'linux' ? resolve('stand-ins/sandbox/launcher.pl') : undefined;

/** Whether the sandbox can hide files of the person on this computer. */
export const canHide =
  process.platform === 'darwin' ||
  spawnSync('unshare', ['-rm', 'mount', '-t', 'tmpfs', 'x', '/mnt']).status === 0;

/**
 * The stand-ins as programs of this test alone. Their private files lie in the same folder, so that their
 * processes can be told from all others.
 */
export function placeAiTools() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ai-')));
  // A home of its own, elsewhere: the browser names its home on its command line.
  process.env.HOME = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  process.env.TMPDIR = folder;
  execFileSync(process.execPath, ['scripts/ai-tools.mjs', folder]);
  const unused = { prepare: async () => '' };
  const platform = chooseDesktopPlatform(
    {
      systemName: 'linux',
      packaged: false,
      environment: {
        TRELLANE_PLATFORM: 'macos',
        TRELLANE_AI_TOOLS: folder,
        TRELLANE_SANDBOX_LAUNCHER: sandboxLauncher,
      },
    },
    { sealedCore: unused, windowsCore: unused },
  );
  const settings = { brightfenOnly: false, autoPermissions: false };
  const opened: string[] = [];
  return {
    folder,
    /** The web pages that the app has opened. */
    opened,
    settings,
    parts: {
      programs: createToolPrograms({ platform, developerProfile: () => undefined }),
      sessions: createProviderSessions(),
      settings: {
        brightfenOnly: () => settings.brightfenOnly,
        autoPermissions: () => settings.autoPermissions,
      },
      workingRoot: () => folder,
      async openBrowser(address: string) {
        opened.push(address);
      },
    },
    /** The command lines of everything that these tools have running; the app itself is none of them. */
    running: () => processesIn(folder).map(({ args }) => args),
    /** Ends it all without a word. */
    crash() {
      for (const { pid } of processesIn(folder))
        try {
          process.kill(pid, 'SIGKILL');
        } catch {}
    },
  };
}

const processesIn = (folder: string) =>
  [...execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' }).matchAll(/^ *(\d+) (.*)$/gm)]
    .map(([, pid, args = '']) => ({ pid: Number(pid), args }))
    .filter(({ args }) => args.includes(folder) && !args.includes('--user-data-dir='));

/** Starts a turn and collects its events until "done". */
export async function runTurn(
  adapter: ProviderAdapter,
  options: Omit<ProviderRunOptions, 'onEvent' | 'signal'> & Partial<ProviderRunOptions>,
) {
  const events: ProviderEvent[] = [];
  let finish = () => {};
  const done = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const cancel = await adapter.startTurn({
    signal: new AbortController().signal,
    ...options,
    onEvent(event) {
      events.push(event);
      options.onEvent?.(event);
      if (event.type === 'done') finish();
    },
  });
  const result = done.then(() => {
    const last = events.at(-1);
    const error = events.find((event) => event.type === 'error')?.message;
    if (last?.type !== 'done') throw new Error(`${last?.type} came after the end.`);
    return { text: last.text, canceled: last.canceled, error };
  });
  return { cancel, events, result };
}

/** Ties a turn to the one conversation of a test. */
export const session = (
  previousMessageId: string,
  nextMessageId: string,
  promptWhenContinued = '',
) => ({
  key: 'one',
  orgId: 'org',
  chatId: 'chat',
  previousMessageId,
  nextMessageId,
  promptWhenContinued,
});

/** Lets a person answer what an AI tool asks: a permission by its choice, a question by its answer. */
export function person(settings: { autoPermissions: boolean }, answers: string[]) {
  const { providerInteraction, answerProviderRequest } = createProviderQuestions({
    autoPermissions: () => settings.autoPermissions,
    async saveDeviceSettings({ autoPermissions }) {
      settings.autoPermissions = autoPermissions;
    },
  });
  const { signal } = new AbortController();
  const reply = ({ id, questions }: ProviderRequest) => {
    const answer = answers.shift();
    if (answer === undefined) throw new Error('The person was asked too often.');
    const key = questions?.[0]?.id ?? 'decision';
    answerProviderRequest({ id, approved: true, answers: { [key]: answer } });
  };
  const send = (request: ProviderRequest | null) => request && setImmediate(reply, request);
  return {
    unused: answers,
    onInteraction: (method: string, params: unknown) =>
      providerInteraction(method, params, { signal, send }),
  };
}

interface AiTool extends Pick<ReturnType<typeof placeAiTools>, 'parts' | 'running'> {
  say(prompt: string, options?: Partial<ProviderRunOptions>): ReturnType<typeof runTurn>;
  nothingLeft(): Promise<unknown>;
}

/** How a reply ends, whichever AI tool writes it. */
export function testReplyEnds({ say, parts, running, nothingLeft }: AiTool) {
  test('a stop soon ends what ignores it', async () => {
    const stubborn = await say('#stubborn');
    await expect.poll(() => stubborn.events.at(-1)).toMatchObject({ type: 'text' });
    await pause(300);
    stubborn.cancel();
    expect(await stubborn.result).toMatchObject({ canceled: true });
    expect(running()).toHaveLength(1);
    await nothingLeft();
  });

  test('a reply ends when its conversation is deleted', async () => {
    const { result } = await say('#silent', { session: session('', 'm1') });
    parts.sessions.clearProviderSessions('org', 'chat');
    expect(await result).toMatchObject({ canceled: true });
    await nothingLeft();
  });

  test('what is said before, between and after the tool’s steps stays, in its order', async () => {
    const message = '#say One\n#edit said.txt\n#say Two\n#edit said.txt\n#say Three';
    const onInteraction = async () => ({ behavior: 'allow', decision: 'accept' });
    const { result, events } = await say(message, { onInteraction });
    const { text } = await result;
    const step = 'Added a line to said.txt.';
    expect(text).toBe(`One\n\n${step}\nTwo\n\n${step}\nThree`);
    expect(events.findLast((event) => event.type === 'text')).toMatchObject({ text });
  });

  test('a message whose kept tool takes no more input goes to a new one', async () => {
    const first = await say('#deaf', { session: session('', 'm1') });
    await first.result;
    await pause(100);
    const second = await say('Are you there?', { session: session('m1', 'm2', 'Continued') });
    expect(await second.result).toMatchObject({ canceled: false, error: undefined });
    parts.sessions.clearProviderSessions();
    await nothingLeft();
  });

  test('a reply of 60,000 characters arrives whole', async () => {
    const { result } = await say('#long');
    expect((await result).text).toHaveLength(60_000);
  });

  test('a long answer of the app’s tools is read to its end', async () => {
    const definitions = [{ name: 'prices', description: '', inputSchema: { type: 'object' } }];
    // The stand-in writes each letter of it at a person’s pace, so these are few.
    const tools = inParts({ definitions, call: async () => `${'€'.repeat(10_000)} the end` });
    const { result } = await say('#tool prices {}', { tools });
    expect((await result).text).toContain('the end');
    await nothingLeft();
  });
}
