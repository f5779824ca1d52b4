import type { Database } from '../database/index.ts';

const WINDOW = 15 * 60_000;
const MOST_FAILURES = 30;

interface Failures {
  count: number;
  until: number;
}

/**
 * Slows down who guesses the password of one account from many addresses. Addresses from which its owner has
 * signed in are counted each on its own, so that nobody else can lock the owner out.
 */
export class GuessLimit {
  readonly #database: Database;
  /** The oldest first. */
  readonly #failures = new Map<string, Failures>();

  constructor(database: Database) {
    this.#database = database;
  }

  /** Tries a password, unless too many were wrong: then it answers in how many seconds the next one may come. */
  async attempt(
    email: string,
    address: string,
    signIn: () => Promise<Response>,
  ): Promise<Response | { retryAfter: number }> {
    const isKnown = await this.#isKnown(email, address);
    const failures = this.#of(isKnown ? `${email} ${address}` : email);
    if (failures.count >= MOST_FAILURES)
      return { retryAfter: Math.ceil((failures.until - Date.now()) / 1000) };
    // Counted before the answer, so that guesses at the same moment count as well.
    failures.count++;
    const answer = await signIn();
    if (answer.status !== 401) failures.count--;
    if (answer.ok) await this.#remember(email, address);
    return answer;
  }

  #of(key: string): Failures {
    const now = Date.now();
    for (const [old, { until }] of this.#failures) {
      if (until > now) break;
      this.#failures.delete(old);
    }
    const failures = this.#failures.get(key) ?? { count: 0, until: now + WINDOW };
    this.#failures.set(key, failures);
    return failures;
  }

  async #isKnown(email: string, address: string): Promise<boolean> {
    const known = await this.#database
      .selectFrom('known_addresses')
      .innerJoin('users', 'users.id', 'user_id')
      .select('user_id')
      .where('email', '=', email)
      .where('address', '=', address)
      .executeTakeFirst();
    return known !== undefined;
  }

  async #remember(email: string, address: string): Promise<void> {
    await this.#database
      .insertInto('known_addresses')
      .columns(['user_id', 'address'])
      .expression((from) =>
        from
          .selectFrom('users')
          .select((row) => ['id', row.val(address).as('address')])
          .where('email', '=', email),
      )
      .onConflict((conflict) => conflict.doNothing())
      .execute();
  }
}
