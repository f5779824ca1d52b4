/** How much may be on its way to the server, so that a slow one slows the client down. */
const WINDOW = 1024 * 1024;

/**
 * What the client has sent and the server has not confirmed yet. A connection may be lost with input on its
 * way; what is kept here is sent again, so that no file arrives with a gap.
 */
export class SentInput {
  #sent = 0;
  #waiting: { end: number; data: Buffer }[] = [];

  /** The count of bytes up to the end of this piece: the server confirms by it. */
  add(data: Buffer): number {
    this.#sent += data.length;
    this.#waiting.push({ end: this.#sent, data });
    return this.#sent;
  }

  confirm(count: number) {
    while (this.#waiting[0] && this.#waiting[0].end <= count) this.#waiting.shift();
  }

  get full(): boolean {
    const [first] = this.#waiting;
    return first !== undefined && this.#sent - first.end + first.data.length >= WINDOW;
  }

  /** What has to be sent again when the server has received this many bytes. */
  after(count: number): { end: number; data: Buffer }[] {
    this.confirm(count);
    return this.#waiting.map(({ end, data }) => ({
      end,
      data: data.subarray(Math.max(0, count - end + data.length)),
    }));
  }
}
