// Measures one module of scripts/bench/ and says what came of it. `npm run bench` gives each a process of its own.
import { withSourcesAlone } from './sources.mjs';

let failed = false;
try {
  await withSourcesAlone(async (load) => {
    const { measure } = await load(`scripts/bench/${process.argv[2]}`);
    for (const { name, ratio, limit } of await measure()) {
      const holds = ratio <= limit;
      failed ||= !holds;
      console.log(
        `${holds ? 'holds' : 'FAILS'}  ${Number(ratio.toFixed(2))} (at most ${limit})  ${name}`,
      );
    }
  });
} catch (error) {
  console.error(error);
  failed = true;
}
process.exit(failed ? 1 : 0);
