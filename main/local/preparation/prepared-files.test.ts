import { existsSync } from 'node:fs';
import { link, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { withBegunCopy } from './begun-copy.ts';
import { prepareLocalFiles } from './prepared-files.ts';
import { filesIn, preparation, WORDPRESS } from './test-copy.ts';

const folders: string[] = [];
afterEach(async () => {
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true, force: true });
});
async function started(website?: Parameters<typeof preparation>[0]) {
  const made = await preparation(website);
  folders.push(made.folder);
  const target = join(made.step.site.path, 'app/trellane-prepared');
  return { ...made, target, prepare: () => prepareLocalFiles(made.step) };
}

const LONG = `${'ї'.repeat(120)}.jpg`;

test('the files come without what belongs to the live server, and once', async () => {
  const { prepare, target } = await started({
    files: {
      ...WORDPRESS,
      'wp-config.php': 'secret',
      'old/wp-config.php': 'secret',
      '.env': 'secret',
      '.env.production': 'secret',
      '.envelope': 'kept',
      '.git/config': 'secret',
      [`wp-content/uploads/${LONG}`]: 'picture',
    },
    directories: ['wp-content/empty', '.git/refs'],
  });
  const first = await prepare();
  expect(first.files).toMatchObject({ state: 'prepared', directory: target, count: 5 });
  const { '.trellane-preparation.json': marker, ...files } = await filesIn(target);
  expect(marker).toContain('"revision":"1"');
  expect(files).toEqual({
    ...WORDPRESS,
    '.envelope': 'kept',
    [`wp-content/uploads/${LONG}`]: 'picture',
  });
  expect(await readdir(join(target, 'wp-content'))).toEqual(['empty', 'uploads']);
  expect(await prepare()).toEqual(first);

  await writeFile(join(target, 'index.php'), 'my own');
  await expect(prepare()).rejects.toThrow('Prepared files contain changes.');
  expect(await readFile(join(target, 'index.php'), 'utf8')).toBe('my own');
});

test('a preparation goes on with its own backup after a newer one was made', async () => {
  const { prepare, step, copy } = await started();
  const newer = { ...copy, jobId: UUID };
  const request = { ...step.request, copy: newer, earlierCopy: async () => copy };
  const chosen = async () => (await withBegunCopy({ ...step, request })).request.copy;
  expect(await chosen()).toBe(newer);
  await prepare();
  expect(await chosen()).toBe(copy);
});

const UUID = '0a000000-0000-4000-8000-000000000001';
test.for([
  ['before a file was whole', 'part', false],
  ['after it had its name', WORDPRESS['index.php'], true],
] as const)('a crash %s is tidied up', async ([_, text, isNamed]) => {
  const { prepare, target, step } = await started();
  await prepare();
  const file = join(target, 'index.php');
  const made = join(target, `.trellane-${UUID}`);
  await rm(file);
  await writeFile(made, text);
  if (isNamed) await link(made, file);
  const pending = join(step.records, 'files/pending.json');
  await writeFile(pending, JSON.stringify({ path: 'website/index.php', temporary: UUID }));
  await prepare();
  expect(await readFile(file, 'utf8')).toBe(WORDPRESS['index.php']);
  expect(await readdir(target)).not.toContain(`.trellane-${UUID}`);
  expect(await readdir(join(step.records, 'files'))).toEqual(['intent.json']);
});

test.for<[string, (made: Awaited<ReturnType<typeof started>>) => Promise<unknown>]>([
  ['The preparation destination is occupied.', ({ target }) => mkdir(target)],
  [
    'The Local destination is linked.',
    async ({ step, folder }) => {
      await rm(join(step.site.path, 'app'), { recursive: true });
      await symlink(folder, join(step.site.path, 'app'));
    },
  ],
  [
    'This copy already has Local configuration.',
    async ({ step }) => {
      await mkdir(join(step.records, 'configuration'), { recursive: true });
      await writeFile(join(step.records, 'configuration/intent.json'), '{}');
    },
  ],
  [
    'A verified production backup for this website is required.',
    async ({ step }) => {
      step.request.userId = 'bob';
    },
  ],
  [
    'Copied file changed: website/index.php',
    ({ copy }) => writeFile(join(copy.workingDirectory, 'website/index.php'), 'other'),
  ],
])('files are refused: %s', async ([sentence, change]) => {
  const made = await started();
  await change(made);
  await expect(made.prepare()).rejects.toThrow(sentence);
  expect(await filesIn(made.step.site.path)).toEqual({});
});

const inFolder = (folder: string) =>
  Object.fromEntries(Object.entries(WORDPRESS).map(([path, text]) => [`${folder}/${path}`, text]));

test.each([
  ['without WordPress', { 'index.php': '' }, 'The backup is not a complete WordPress tree.'],
  [
    'with WordPress in a subfolder',
    { 'index.php': '', ...inFolder('wp') },
    'has WordPress in its subfolder wp.',
  ],
  [
    'whose contents have another name',
    { ...WORDPRESS, 'app/themes/harbor/style.css': '' },
    'has its contents in app.',
  ],
])('a backup %s takes no place from a whole one', async (_, files, reason) => {
  const { prepare, step } = await started({ files });
  await expect(prepare()).rejects.toThrow(reason);
  expect(await readdir(join(step.site.path, 'app'))).toEqual(['public']);
  expect(existsSync(step.records)).toBe(false);
});
