import { once, step } from './step.ts';

const HOUR = 60;
const DAY = 24 * HOUR;

/** What happens by itself. */
export const TIME = [
  ...[
    { name: 'Twenty minutes pass', minutes: 20, often: 3 },
    { name: 'A day passes', minutes: DAY, often: 2 },
    { name: 'A month passes', minutes: 30 * DAY, often: 0.5 },
  ].map(({ name, minutes, often }) =>
    step({
      name,
      often,
      to: once,
      async does({ world }) {
        await world.letPass(minutes);
        return undefined;
      },
    }),
  ),
  step({
    name: 'The service restarts',
    often: 0.3,
    to: once,
    async does({ world }) {
      await world.restart();
      return undefined;
    },
  }),
];
