/*
 * Derives the types of the two bridges on `window` from the member lists, whose kinds pick each
 * signature, and from the request tables, which supply arguments and answers. Only types are here,
 * so nothing runs.
 */
import type { STUDY_MEMBERS, TRELLANE_MEMBERS } from '../bridge-members.ts';
import type { AnswerOf, ArgumentOf, Pushes, REQUESTS, STUDY_REQUESTS } from './table.ts';

/**
 * A schema that accepts undefined makes the argument optional: `providers()` compiles,
 * `connectProvider()` does not. An `unknown` argument, as of `siteCopy`, becomes optional too.
 */
type Call<Row> =
  undefined extends ArgumentOf<Row>
    ? (argument?: ArgumentOf<Row>) => Promise<AnswerOf<Row>>
    : (argument: ArgumentOf<Row>) => Promise<AnswerOf<Row>>;

/**
 * A request or subscription without its table entry becomes `never`, hence uncallable. Unmatched
 * kinds fall through to the phase function.
 */
type MemberFunction<Name, Member> = Member extends { kind: 'request' }
  ? Name extends keyof typeof REQUESTS
    ? Call<(typeof REQUESTS)[Name]>
    : never
  : Member extends { kind: 'subscription' }
    ? Name extends keyof Pushes
      ? (callback: (payload: Pushes[Name]) => void) => () => void
      : never
    : Member extends { kind: 'signal' }
      ? (callback: () => void) => () => void
      : (phase: 'begin' | 'move' | 'end') => void;

/** The general bridge: present on the page only in the desktop app. */
export type TrellaneBridge = { desktop: true } & {
  [Name in keyof typeof TRELLANE_MEMBERS]: MemberFunction<Name, (typeof TRELLANE_MEMBERS)[Name]>;
};

/** The website study's bridge. */
type TrellaneStudyBridge = {
  /**
   * Such members take two separate ids; their row supplies only the answer.
   */
  [Name in keyof typeof STUDY_MEMBERS]: (typeof STUDY_MEMBERS)[Name] extends {
    kind: 'target-request';
  }
    ? (orgId: string, siteId: string) => Promise<AnswerOf<(typeof STUDY_REQUESTS)[Name]>>
    : Call<(typeof STUDY_REQUESTS)[Name]>;
};

declare global {
  interface Window {
    trellane?: TrellaneBridge;
    trellaneStudy?: TrellaneStudyBridge;
  }
}
