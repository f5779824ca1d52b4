import type { z } from 'zod';
import type {
  AnswerOf,
  CloudRequest,
  Method,
  PathPartsOf,
  User,
} from '../../shared/cloud/index.ts';
import type { DeliverMail } from '../base/mail.ts';
import type { Secrets } from '../base/secrets.ts';
import type { OutsideClients } from '../connectors/index.ts';
import type { WebsiteExports } from '../copies/index.ts';
import type { Database } from '../database/index.ts';
import type { RepositoryHost } from '../github/index.ts';
import type { WebsiteServers } from '../website-server/index.ts';

/** What every request may use. */
export interface Services {
  database: Database;
  /** The address of the service as people reach it. */
  origin: string;
  deliver: DeliverMail;
  /** Where the Git folders of all repositories lie. */
  gitFolder: string;
  /** The repositories of websites' code. */
  github: RepositoryHost;
  secrets: Secrets;
  /** Anybody may make an account, not only who is invited. */
  isRegistrationOpen: boolean;
  /** Hears of each link that brings a signed-in person into the desktop app. */
  onDesktopLink: ((link: string) => void) | undefined;
  /** By what outside services know this one. */
  outsideClients: OutsideClients;
  servers: Pick<
    WebsiteServers,
    | 'endRun'
    | 'runsLeft'
    | 'endLapsed'
    | 'stop'
    | 'untilEnded'
    | 'identityOf'
    | 'visit'
    | 'endReplies'
    | 'run'
    | 'runForAgent'
    | 'placeFor'
    | 'putBack'
    | 'hearOfReply'
  >;
  exports: Pick<WebsiteExports, 'source' | 'operate'>;
}

/** A request on its way in, before anything but its path was read. */
export interface Visit extends Services {
  user: User | null;
  method: Method;
  parts: Partial<Record<string, string>>;
  /** The person's agent sends it, and decides nothing in their place. */
  byAgent?: boolean;
  /** Calls `listener` when the caller has gone without its answer. */
  onHangUp?: (listener: () => void) => void;
}

/** Times may stay dates: JSON writes them as the text that callers read. */
export type Sendable<Value> = string extends Value
  ? Value | Date
  : Value extends readonly (infer Item)[]
    ? Sendable<Item>[]
    : Value extends object
      ? { [Name in keyof Value]: Sendable<Value[Name]> }
      : Value;

type Incoming<Row extends CloudRequest, Admitted> = Omit<Visit, 'parts' | 'user'> & {
  parts: PathPartsOf<Row>;
  query: z.output<Row['query']>;
  body: z.output<Row['body']>;
} & Admitted;

/**
 * How one row of the request table is answered. Routes are made by the rights' own functions only, so
 * that none is without a rule for who may send it.
 */
export interface Route<Row extends CloudRequest> {
  /** Only its type counts; nothing is stored here. */
  row?: Row;
  /** Refuses the request, or answers what its rule has found out. Runs before the body is read. */
  admit(visit: Visit): Promise<object>;
  answer(request: never): Promise<unknown>;
}

export type Answering<Row extends CloudRequest, Admitted> = (
  request: Incoming<Row, Admitted>,
) => Promise<Sendable<AnswerOf<Row>>>;

/** One route for each row of a family. */
export type Routes<Rows extends Record<string, CloudRequest>> = {
  [Name in keyof Rows]: Route<Rows[Name]>;
};
