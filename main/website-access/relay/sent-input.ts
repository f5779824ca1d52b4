/** How much may be on its way to the server, so that a slow one slows the client down. */
const WINDOW = 1024 * 1024;
/** So much goes out without a question while one is on its way: each costs nearly as much as a piece. */
const UNASKED = WINDOW / 8;

export interface SentPiece {
  data: Buffer;
  /** The count of bytes up to its end: the server confirms by it. */
  end: number;
}

/**
 * What the client has sent and the server has not confirmed yet. A connection may be lost with input on its
 * way; what is kept here is sent again, so that no file arrives with a gap.
 */
export class SentInput {
  #sent = 0;
  #confirmed = 0;
  /** How far the last question went. */
  #asked = 0;
  #waiting: SentPiece[] = [];

  add(data: Buffer): SentPiece {
    this.#sent += data.length;
    const piece = { data, end: this.#sent };
    this.#waiting.push(piece);
    return piece;
  }

  /** Whether the server is asked, after this piece, to confirm what it has. */
  asksAfter({ end }: SentPiece): boolean {
    if (this.#asked > this.#confirmed && end - this.#asked < UNASKED) return false;
    this.#asked = end;
    return true;
  }

  confirm(count: number) {
    this.#confirmed = Math.max(this.#confirmed, count);
    while (this.#waiting[0] && this.#waiting[0].end <= count) this.#waiting.shift();
  }

  get full(): boolean {
    const [first] = this.#waiting;
    return first !== undefined && this.#sent - first.end + first.data.length >= WINDOW;
  }

  /** What has to be sent again when the server has received this many bytes. */
  after(count: number): SentPiece[] {
    this.confirm(count);
    this.#asked = count;
    return this.#waiting.map(({ end, data }) => ({
      end,
      data: data.subarray(Math.max(0, count - end + data.length)),
    }));
  }
}
