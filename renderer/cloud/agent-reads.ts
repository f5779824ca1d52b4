/** Lets a slow read on an agent's behalf know whether it may still change what the window shows. */
type AgentTicket = {
  /** No newer request and no navigation came since. */
  readonly open: boolean;
  /** Besides, no newer snapshot owns what the window shows. */
  readonly mayPublish: boolean;
};

export class AgentReads {
  private requests = 0;
  private generation = 0;

  begin(): AgentTicket {
    this.cancel();
    const reads = this;
    const { requests, generation } = this;
    return {
      get open() {
        return reads.requests === requests;
      },
      get mayPublish() {
        return reads.generation === generation;
      },
    };
  }

  /** The person went elsewhere: every ticket ends. */
  cancel() {
    this.requests++;
    this.generation++;
  }

  snapshotStarted() {
    this.generation++;
  }
}
