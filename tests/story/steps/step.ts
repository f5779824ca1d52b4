import type { Drawing } from '../drawing.ts';
import type { LeftOut } from '../left-out.ts';
import type { Now, Right, Website } from '../now.ts';
import type { Answer, Person, World } from '../world.ts';

interface Thing {
  name: string;
  /** Where somebody needs the right to do it. */
  site?: Website;
  /** Only they do it, as it is theirs. */
  person?: Person;
}

export interface Happening<Done extends Thing> {
  world: World;
  now: Now;
  person: Person;
  thing: Done;
  /** For whatever else is left to chance. */
  drawing: Drawing;
}

/** One row of what can happen in a year. */
export interface Step<Done extends Thing = Thing> {
  /** As the story tells it: "Ben ‹approves› Action 7". */
  name: string;
  /** Beside others, which happen once. */
  often?: number;
  /** With what it can happen now. */
  to(now: Now, world: World): readonly Done[];
  /** Who may do it. Others try it, too, and have to be refused. Without it, it is the thing's own person. */
  who?: Right;
  /** Does it, and answers what the service has said. */
  does(happening: Happening<Done>): Promise<Answer | undefined>;
  /**
   * What the service has to say to whoever may do it: "done" unless something else is told. "either" is for work whose
   * computer can't know whether it still counts.
   */
  expected?(thing: Done, now: Now, person: Person): 'done' | 'refused' | 'either';
  leftOut?: LeftOut;
}

export const step = <Done extends Thing>(row: Step<Done>) => row as unknown as Step;

/** For what happens by itself. */
export const once = () => [{ name: '' }];

export const SELECTION = { provider: 'codex', model: 'm' } as const;
