import { afterAll, beforeAll, expect, test } from 'vitest';
import { hasSshServer } from '../../stand-ins/website-server/index.ts';
import { type Places, startPlaces } from './places.ts';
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
);
