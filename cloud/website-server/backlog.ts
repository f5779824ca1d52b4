interface Output {
  type: 'stdout' | 'stderr';
  data: Buffer;
  sequence: number;
}

interface Piece {
  type: Output['type'];
  parts: Buffer[];
  bytes: number;
  sequence: number;
}

/** How much may wait for the desktop, so that a slow one slows the command down. */
const MOST_WAITING = 4 * 1024 * 1024;
/** Crumbs are joined up to this size: each piece costs a message. */
const PIECE = 64 * 1024;

/** A command's output, kept until the desktop has it, so that nothing is lost with a connection. */
export class Backlog {
  #kept: Piece[] = [];
  #keptBytes = 0;
  /** How many of the kept ones are on their way. */
  #sent = 0;
  #sequence = 0;

  get full(): boolean {
    return this.#keptBytes >= MOST_WAITING;
  }

  add(type: Output['type'], data: Buffer) {
    this.#keptBytes += data.length;
    const last = this.#sent < this.#kept.length ? this.#kept.at(-1) : undefined;
    if (last?.type === type && last.bytes + data.length <= PIECE) {
      last.parts.push(data);
      last.bytes += data.length;
    } else this.#kept.push({ type, parts: [data], bytes: data.length, sequence: this.#sequence++ });
  }

  /** All that is not on its way yet. */
  take(): Output[] {
    const pieces = this.#kept.slice(this.#sent);
    this.#sent = this.#kept.length;
    return pieces.map(({ type, parts, sequence }) => ({
      type,
      data: Buffer.concat(parts),
      sequence,
    }));
  }

  /** The desktop has everything up to this one. */
  acknowledge(sequence: number) {
    const first = this.#kept[0]?.sequence ?? 0;
    const had = this.#kept.splice(0, Math.max(0, sequence - first + 1));
    for (const { bytes } of had) this.#keptBytes -= bytes;
    this.#sent = Math.max(0, this.#sent - had.length);
  }

  /** Sends all that the desktop lacks once more. */
  restart(after: number) {
    this.#sent = 0;
    this.acknowledge(after);
  }
}
