import type { exclusiveQueue } from '../../base/files/index.ts';
import type { BoundCopies } from './bound-copies.ts';
import type { createRepositoryAccess } from './repository-access.ts';

/** The list of the copies on this computer, for those who change it. */
export interface SourceList {
  file: string;
  /** One at a time: they all change the one list. */
  inTurn: ReturnType<typeof exclusiveQueue>;
  access: ReturnType<typeof createRepositoryAccess>;
  copies: BoundCopies;
}
