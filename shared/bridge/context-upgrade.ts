/** How a website's context stands that this computer's AI brings up to the newest template. */
export type ContextUpgradeState =
  | { kind: 'none' }
  | { kind: 'running'; runId: string }
  /** The last one. Without a message nobody knows why. */
  | { kind: 'failed'; message: string };
