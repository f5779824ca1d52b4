import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { bundle } from '../content/index.ts';
import { REAL_WEBSITE } from '../shared/example-websites.ts';
import { commandsOf, withValues } from './support/document-commands.ts';
import {
  done,
  hasRealWebsite,
  type RealWebsite,
  startRealWebsite,
} from './support/real-website.ts';

const recipe = (skill: string) => commandsOf(`brightfen-skills/brightfen-${skill}/recipes/run.md`);
const [write = ''] = recipe('content-blog-writer');
const [giveTitle = ''] = recipe('content-titles');
const [addPicture = ''] = recipe('content-images');
const [show = '', publish = ''] = recipe('content-wp-publisher');
const [lookForBreakIn = '', signEverybodyOut = ''] = recipe('wordpress-security');

/** The smallest picture that there is. */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

describe.skipIf(!hasRealWebsite)('the commands of the skill library', () => {
  let website: RealWebsite;
  beforeAll(async () => {
    website = await startRealWebsite();
  });
  afterAll(() => website?.close());

  test('make one article of an Action, however often they run, and publish it on request', async () => {
    const { run } = website;
    const saved = await done(run(write));
    const [, draft = ''] = /Draft (\d+) holds the article/.exec(saved) ?? [];
    expect(await done(run(write.replace('What it takes', 'What it really takes')))).toContain(
      saved,
    );
    expect(await done(run('wp post list --post_status=draft --field=ID'))).toBe(draft);

    expect(await done(run(withValues(giveTitle, { draft })))).toContain('keep-a-sourdough-alive');
    await done(run(`echo ${PICTURE} | base64 -d > oven.png`));
    const picture = `https://${REAL_WEBSITE}/oven.png`;
    const add = withValues(addPicture, { draft, picture });
    expect(await done(run(add))).toContain('as featured image');
    expect(await done(run(add))).toContain('has a picture already');
    expect(await done(run(withValues(show, { draft })))).toContain('What it really takes');

    expect(await done(run(withValues(publish, { draft })))).toContain(
      `200 https://${REAL_WEBSITE}/keep-a-sourdough-alive/`,
    );
    expect(await run(write)).toMatchObject({
      code: 1,
      errors: `Post ${draft} is no draft any more. Nothing was changed.`,
    });
  });

  test('are known where a sentence names them, too', async () => {
    const named = bundle.files.flatMap(({ text }) =>
      [...text.matchAll(/`(wp [^`]*\b(?:list|get)\b[^`]*)`/g)].map(([, command = '']) => command),
    );
    expect(named).toContain('wp user list');
    for (const command of new Set(named)) await done(website.run(command));
  });

  test('show what a break-in has left, and sign everybody out', async () => {
    const { run } = website;
    expect(await done(run(lookForBreakIn))).toContain('robin');
    await done(run('wp eval \'get_role("editor")->add_cap("manage_options");\''));
    await done(run("echo '// evil' | tee -a wp-includes/post.php > wp-content/uploads/x.PHP"));
    expect(await run(lookForBreakIn)).toMatchObject({
      output: expect.stringMatching(/marta[\s\S]*wp-content\/uploads\/x\.PHP/),
      errors: expect.stringContaining('wp-includes/post.php'),
    });
    const former = await done(run('wp config get AUTH_KEY'));
    await done(run(signEverybodyOut));
    expect(await done(run('wp config get AUTH_KEY'))).not.toBe(former);
    expect(await done(run('wp option get home'))).toBe(`https://${REAL_WEBSITE}`);
  });
});
