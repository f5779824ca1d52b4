import { type CopySource, copyRequests, copySource, filled } from '../../../shared/cloud/index.ts';
import { userErrorMessage } from '../../../shared/errors/index.ts';
import { parseKnown } from '../../../shared/known-fields.ts';
import {
  CopyDatabaseError,
  type CopyDatabaseRuntime,
  type CopyOrder,
  type CopyScope,
  databaseRestoreFault,
  type SiteCopyNative,
  type SiteCopyReceipt,
} from '../jobs/index.ts';
import type { BackupCall } from './call.ts';
import { cloudCopySource, type ExportProgress } from './cloud-source.ts';

interface BackupOrder {
  call: BackupCall;
  source: CopySource;
  operationId: string;
  scope: CopyScope;
  native: Pick<SiteCopyNative, 'verifyDatabase'>;
  /** Finds the programs that prove a backup, or fetches them. */
  runtime(signal: AbortSignal): Promise<CopyDatabaseRuntime>;
  /** Fails where there is none. */
  demandRoom(bytes: number): Promise<void>;
  former(): Promise<SiteCopyReceipt | undefined>;
  onExport(progress: ExportProgress): void;
  /** Told why the copy could not go on: its job keeps no sentence of it. */
  onFault(sentence: string): void;
}

/** What a copy of a website needs when the cloud service reads the website for it. */
export function backupOrder(order: BackupOrder): CopyOrder {
  const { call, source, operationId, scope } = order;
  const { orgId: org, siteId: site, action } = call.request;
  const { binding } = source;
  const openExport = cloudCopySource({
    transport: {
      async current(signal) {
        const asked = filled(copyRequests.source, { org, site });
        const now = parseKnown(copySource, await call.ask(asked, signal));
        return now.otherwise?.binding === binding ? { ...now, ...now.otherwise } : now;
      },
      rpc(request, signal) {
        const place = { org, site, operation: operationId };
        return call.ask(
          filled(copyRequests.operate, { ...place, body: { binding, request } }),
          signal,
        );
      },
    },
    source,
    operationId,
    resume: action === 'resume',
    former: order.former,
    onExport: order.onExport,
  });
  return {
    scope,
    onFailure: (error) =>
      order.onFault(
        error instanceof CopyDatabaseError
          ? databaseRestoreFault(error.failure)
          : userErrorMessage(error),
      ),
    async openSnapshot(previous, jobId, signal) {
      await order.runtime(signal);
      call.check();
      return openExport(previous, jobId, signal);
    },
    async preflight({ expectedBytes = 0 }, signal) {
      await call.admit();
      signal.throwIfAborted();
      await order.demandRoom(expectedBytes);
    },
    verifyDatabase: (path, own, tables) =>
      call.during(own, async (signal) =>
        order.native.verifyDatabase(path, await order.runtime(signal), signal, undefined, tables),
      ),
  };
}
