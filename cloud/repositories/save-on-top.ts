import { openRepository, type RepositoryPlace } from './repositories.ts';
import type { Repository, RepositoryStore } from './save.ts';

/** Tries again when somebody else has saved meanwhile: only who changes the same document is in the way. */
export async function saveOnTop<Result>(
  store: RepositoryStore,
  place: RepositoryPlace,
  save: (repository: Repository) => Promise<Result>,
): Promise<Result> {
  for (;;) {
    const repository = await openRepository(store, place);
    try {
      return await save(repository);
    } catch (error) {
      const { head } = await openRepository(store, place);
      if (head === repository.head) throw error;
    }
  }
}
