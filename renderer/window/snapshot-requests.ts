type SnapshotTicket = { scope: string; request: number; mutation: number };

/** Tells which answer to a snapshot request may still be shown. */
export class SnapshotRequests {
  private request = 0;
  private mutation = 0;

  begin(scope: string): SnapshotTicket {
    return { scope, request: ++this.request, mutation: this.mutation };
  }

  /** What is shown has changed by other means: answers under way are older. */
  invalidate() {
    this.mutation++;
  }

  accepts(ticket: SnapshotTicket, scope: string) {
    return (
      ticket.scope === scope && ticket.request === this.request && ticket.mutation === this.mutation
    );
  }
}
