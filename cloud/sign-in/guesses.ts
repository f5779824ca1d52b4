import { sql } from 'kysely';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';

const WINDOW = 15 * 60_000;
const MOST_FAILURES = 30;

/**
 * Slows down who guesses the password of one account from many addresses. Addresses from which its owner has
 * signed in are counted each on its own, so that nobody else can lock the owner out.
 */
export class GuessLimit {
  readonly #database: Database;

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
    const key = hashOf(isKnown ? `${email} ${address}` : email);
    // Counted before the answer, so that guesses at the same moment count as well.
    const until = await this.#count(key);
    if (until) return { retryAfter: Math.ceil((+until - Date.now()) / 1000) };
    const answer = await signIn();
    if (answer.status !== 401) await this.#takeBack(key);
    if (answer.ok) await this.#remember(email, address);
    return answer;
  }

  /** Counts one more failure. Where there were too many, it answers until when they count. */
  async #count(key: string): Promise<Date | undefined> {
    await this.#database.deleteFrom('failed_sign_ins').where('until', '<', new Date()).execute();
    const { count, until } = await this.#database
      .insertInto('failed_sign_ins')
      .values({ key, count: 1, until: new Date(Date.now() + WINDOW) })
      .onConflict((conflict) =>
        conflict.column('key').doUpdateSet({
          count: sql`least(failed_sign_ins.count + 1, ${MOST_FAILURES + 1})`,
        }),
      )
      .returning(['count', 'until'])
      .executeTakeFirstOrThrow();
    return count > MOST_FAILURES ? until : undefined;
  }

  async #takeBack(key: string) {
    await this.#database
      .updateTable('failed_sign_ins')
      .set({ count: sql`greatest(count - 1, 0)` })
      .where('key', '=', key)
      .execute();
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
