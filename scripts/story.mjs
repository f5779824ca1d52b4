// `npm run story`: a random year of a team at the real service. What must always be true is looked at after each step.
// `npm run story -- 4711` repeats the one of that seed, `--steps 500` makes it longer, `--stories 100` tells as many
// new ones, in three programs beside each other with `--programs 3`, and `--busy` lets several steps happen at once, which
// may go another way each time.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { installForTests, root } from './set-up.mjs';
import { withSources } from './sources.mjs';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    steps: { type: 'string', default: '300' },
    stories: { type: 'string', default: '1' },
    programs: { type: 'string', default: '1' },
    busy: { type: 'boolean', default: false },
  },
});
const moments = Number(values.steps);
const stories = positionals.length ? positionals.map(Number) : newSeeds(Number(values.stories));

/** So many lines tell what has happened shortly before. */
const LAST = 10;

function newSeeds(count) {
  const first = Math.floor(Math.random() * 1_000_000);
  return Array.from({ length: count }, (_, at) => first + at);
}

const programs = Number(values.programs);
// Once for all of them: two would be in each other's way.
await installForTests();
// The example's servers run it.
if (!existsSync(join(root, 'dist/stand-ins/wp.js')))
  execFileSync(process.execPath, [join(root, 'scripts/build.mjs'), '--keep-old', 'stand-ins']);
process.exitCode = programs > 1 ? await share(programs) : await tellAll();
process.exit();

/** Each program tells its part, with a database and servers of its own. */
async function share(count) {
  const options = ['--steps', values.steps, ...(values.busy ? ['--busy'] : [])];
  const ends = Array.from({ length: count }, (_, part) => {
    const seeds = stories.filter((_, at) => at % count === part).map(String);
    const script = [...process.execArgv, import.meta.filename, ...options, ...seeds];
    return seeds.length ? once(spawn(process.execPath, script, { stdio: 'inherit' }), 'exit') : [0];
  });
  return Math.max(...(await Promise.all(ends)).map(([code]) => code ?? 1));
}

function tellAll() {
  return withSources(async (load) => {
    const { startPlaces } = await load('tests/story/places.ts');
    const { shorten, tell } = await load('tests/story/tell.ts');
    const places = await startPlaces();
    const broken = new Map();
    let isWhole = true;
    for (const seed of stories)
      try {
        const story = await tell(places, { seed, moments, isBusy: values.busy });
        const length = story.moments.length;
        if (story.broken) broken.set(seed, story);
        if (!story.broken) console.log(`${seed}: ${length} steps, and all is true.`);
        else {
          const seen = [story.broken.message, ...story.lines.slice(-LAST), ...story.histories];
          console.log(`${seed}: breaks at step ${length}.\n  ${seen.join('\n  ')}`);
        }
      } catch (error) {
        isWhole = false;
        console.log(`${seed}: could not begin.\n  ${error.stack}`);
      }
    // That takes long: all others are told by then.
    for (const [seed, story] of broken) {
      const shortest = await shorten(places, seed, story);
      console.log(`The fewest steps that lead there in ${seed}:\n${shortest.lines.join('\n')}`);
      console.log(`  ${shortest.broken.message}`);
    }
    await places.close();
    return isWhole && !broken.size ? 0 : 1;
  });
}
