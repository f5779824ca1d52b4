import { afterAll, beforeAll, expect, test } from 'vitest';
import { hasSshServer } from '../../stand-ins/website-server/index.ts';
import { type Places, startPlaces } from './places.ts';
import { DECIDE_ALL } from './steps/together.ts';
import { ROUTES } from './steps/websites.ts';
import { tell } from './tell.ts';

let places: Places;
beforeAll(async () => {
  if (hasSshServer) places = await startPlaces();
});
afterAll(() => places?.close());

// Step by step, so that they go the same way each time. `npm run story` tells new ones.
test.skipIf(!hasSshServer).each([1, 2, 3])(
  'what must always be true is, in year %i of a team',
  async (seed) => {
    const { broken, lines } = await tell(places, { seed, moments: 60 });
    expect(broken && `${lines.join('\n')}\n${broken.message}`).toBeUndefined();
  },
  300_000,
);

test.skipIf(!hasSshServer).each(ROUTES)(
  '$name, and in the end each website is as its branch holds it',
  async ({ name }) => {
    const moments = [name, DECIDE_ALL].map((step, number) => ({ number, steps: [step] }));
    const { broken } = await tell(places, { seed: 1, moments });
    expect(broken?.message).toBeUndefined();
  },
  300_000,
);
