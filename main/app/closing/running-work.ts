/** Whether something runs that the person would miss. A background tick without a task is not asked about. */
export const asksBeforeClosing = (
  runs: Iterable<string>,
  polling: ReadonlySet<string>,
  backgroundWork = 0,
) => backgroundWork > 0 || [...runs].some((run) => !polling.has(run));
