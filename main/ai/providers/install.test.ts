import { existsSync, readFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hashOf } from '../../../shared/hash.ts';
import { composeDesktopPlatform, processGroup } from '../../platform/index.ts';
import { downloadProviderInstaller, installProvider } from './install.ts';
import { createToolPrograms } from './programs.ts';

const url = 'https://tools.example/install.sh';
const running = new AbortController().signal;
const to = (location?: string) =>
  new Response('', { status: 302, headers: location ? { location } : {} });
const get = (answers: Response[], sha256?: string) =>
  downloadProviderInstaller({ url, sha256 }, running, ['tools.example'], async () => {
    const answer = answers.shift();
    if (!answer) throw new TypeError('fetch failed');
    return answer;
  });
const digest = hashOf('echo');

const elsewhere = 'The connection download returned an unexpected destination. Try again.';
const unverified = 'The connection download could not be verified.';
const unopened = 'The connection download could not be opened. Try again.';
const failed = 'Could not download the connection software. Try again.';
const broken = new ReadableStream({
  start(body) {
    body.enqueue(Buffer.from('echo'));
    body.error(new TypeError('terminated'));
  },
});
test.each<[string, Response[], string, string?]>([
  ['another host', [to('https://other.example/install.sh')], elsewhere],
  ['a plain connection', [to('http://tools.example/install.sh')], elsewhere],
  ['four redirects', [to('/1'), to('/2'), to('/3'), to('/4')], unopened],
  ['a redirect to nowhere', [to()], unopened],
  ['a redirect that is no address', [to('https://')], elsewhere],
  ['a page', [new Response('\n <html>')], unverified],
  ['nothing', [new Response(' ')], unverified],
  ['too much', [new Response('#'.repeat(2_097_153))], unverified],
  ['another script than agreed', [new Response('echo!')], unverified, digest],
  ['a failure', [new Response('no', { status: 500 })], failed],
  ['no network', [], failed],
  ['a connection that breaks', [new Response(broken)], failed],
])('a download that leads to %s is refused', async (_name, answers, sentence, sha256) => {
  await expect(get(answers, sha256)).rejects.toThrow(sentence);
});

test('a download follows its host’s redirects to the script', async () => {
  expect(await get([to('/2'), to('/3'), to('/4'), new Response('echo')], digest)).toBe('echo');
});

const part = { prepare: async () => '' };
const install = (os: 'macos' | 'linux', script: string, signal = running) => {
  const name = os === 'macos' ? 'darwin' : os;
  const platform = composeDesktopPlatform(name, { sealedCore: part, windowsCore: part });
  const programs = createToolPrograms({ platform, developerProfile: () => undefined });
  const addresses = { 'claude-code': { macos: { url } }, codex: {} };
  return installProvider('claude-code', os, programs, signal, addresses, async () => script);
};

test('the installer runs in a folder of its own, which is gone afterwards', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'install-'));
  await install('macos', `echo "$CODEX_NON_INTERACTIVE $PWD" > '${folder}/ran'`);
  const [asked, own = ''] = readFileSync(join(folder, 'ran'), 'utf8').trim().split(' ');
  expect(asked).toBe('true');
  expect(own).toContain('trellane-provider-');
  expect(existsSync(own)).toBe(false);
  await expect(install('macos', 'exit 2')).rejects.toThrow(
    'Connection setup did not finish. Try Connect again.',
  );
  await expect(install('linux', '')).rejects.toThrow(
    'Provider execution is not available on linux yet.',
  );
});

test('a cancel ends the installer and everything it started', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'install-'));
  const controller = new AbortController();
  const script = `trap '' TERM; sleep 600 & echo $! > '${folder}/started'; wait`;
  const installing = install('macos', script, controller.signal);
  const started = join(folder, 'started');
  await expect.poll(() => existsSync(started) && readFileSync(started, 'utf8')).toMatch(/\d\n/);
  controller.abort();
  await expect(installing).rejects.toThrow('Connection canceled.');
  const running = async () => (await processGroup.list()).map(({ pid }) => pid);
  await expect.poll(running).not.toContain(Number(readFileSync(started, 'utf8')));
});
