import type { GitHubConnection } from '../../shared/cloud/index.ts';
import type { Repository } from './repository.ts';

/** Whose it is and what it is called. */
export interface RepositoryName {
  owner: string;
  name: string;
}

/** A repository as records keep it. */
export interface RepositoryPlace extends RepositoryName {
  /** GitHub's own id, which outlasts a new name. Without one the service keeps the repository itself. */
  github_id: string | null;
}

/** A repository as a person's account reaches it. */
export interface ReachedRepository extends RepositoryPlace {
  /** The default one. */
  branch: string;
  access: 'read' | 'write';
}

/** Those that a person's account reaches. */
interface ReachableRepositories {
  repositories: ReachedRepository[];
  /** Where people choose what the service may reach: for each account at which it is let in, and for others. */
  installations: { configureUrl: string }[];
  installUrl: string;
}

/** One way to have repositories: at GitHub, or in the service itself. */
export interface RepositoryHost {
  /** Answers the address at which the person lets Trellane use their account. */
  connect(userId: string): Promise<string>;
  connection(userId: string): Promise<GitHubConnection>;
  reachable(userId: string): Promise<ReachableRepositories>;
  /** What the person's account may do there. Nothing also when there is no such repository. */
  reach(userId: string, repository: RepositoryPlace): Promise<ReachedRepository | undefined>;
  /** The same for a name that somebody has written. */
  find(userId: string, repository: RepositoryName): Promise<ReachedRepository | undefined>;
  /**
   * Makes a private one, with nothing in it. The service may have to be let in first, at `installUrl`. One that it keeps
   * itself belongs to the workspace for whose website it is made.
   */
  create(
    userId: string,
    repository: RepositoryName,
    workspaceId?: string,
  ): Promise<{ repository: ReachedRepository; installUrl?: string }>;
  /** What it holds. Whoever asks has looked before whether the person may read or write there. */
  open(repository: RepositoryPlace): Repository;
  /** Answers Git's own protocol, to be read only. `path` is what Git asks for below the repository's address. */
  pass(request: Request, repository: RepositoryPlace, path: string): Promise<Response>;
  /** Where people get it without Trellane. */
  address(repository: RepositoryPlace): string;
  /** Where its owner says who else may read or write there. */
  accessPage(repository: RepositoryPlace): string;
}
