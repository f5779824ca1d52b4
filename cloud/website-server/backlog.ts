export interface Output {
  type: 'stdout' | 'stderr';
  data: Buffer;
  sequence: number;
}

/** How much may be on its way to the desktop. */
const WINDOW = 4 * 1024 * 1024;
/** How much may wait for a desktop that does not read. */
const MOST_WAITING = 64 * 1024 * 1024;

/** A command's output, kept until the desktop has it, so that nothing is lost with a connection. */
export class Backlog {
  #kept: Output[] = [];
  #keptBytes = 0;
  /** How many of the kept ones are on their way. */
  #sent = 0;
  #sentBytes = 0;
  #sequence = 0;

  get full(): boolean {
    return this.#keptBytes >= MOST_WAITING;
  }

  get allSent(): boolean {
    return this.#sent === this.#kept.length;
  }

  add(type: Output['type'], data: Buffer) {
    this.#kept.push({ type, data, sequence: this.#sequence++ });
    this.#keptBytes += data.length;
  }

  /** The next one to send, if there is one and the desktop keeps up. */
  take(): Output | undefined {
    const next = this.#sentBytes < WINDOW ? this.#kept[this.#sent] : undefined;
    if (next) {
      this.#sent++;
      this.#sentBytes += next.data.length;
    }
    return next;
  }

  /** The desktop has everything up to this one. */
  acknowledge(sequence: number) {
    const missing = this.#kept.findIndex((output) => output.sequence > sequence);
    const had = this.#kept.splice(0, missing < 0 ? this.#kept.length : missing);
    const bytes = had.reduce((sum, { data }) => sum + data.length, 0);
    this.#keptBytes -= bytes;
    this.#sentBytes = Math.max(0, this.#sentBytes - bytes);
    this.#sent = Math.max(0, this.#sent - had.length);
  }

  /** Sends all that the desktop lacks once more. */
  restart(after: number) {
    this.#sent = 0;
    this.#sentBytes = 0;
    this.acknowledge(after);
  }
}
