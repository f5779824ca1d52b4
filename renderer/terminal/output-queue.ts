/** Above fifty times as much the emulator loses text. */
const MOST_AT_ONCE = 1024 * 1024;
/** After so much the text before it has left the scrollback. */
const MOST_WAITING = 2 * MOST_AT_ONCE;

interface Piece {
  text: string;
  drawn?: () => void;
}

/**
 * Text on its way to the screen. Of a program that writes faster than can be drawn only the end is, so that it
 * falls silent as soon as it is stopped.
 */
export function createOutputQueue(draw: (text: string, drawn: () => void) => void) {
  let waiting: Piece[] = [];
  let waitingLength = 0;
  let underWay = 0;

  function drawNext() {
    while (underWay < MOST_AT_ONCE) {
      const next = waiting.shift();
      if (!next) return;
      const { length } = next.text;
      waitingLength -= length;
      underWay += length;
      draw(next.text, () => {
        underWay -= length;
        next.drawn?.();
        drawNext();
      });
    }
  }

  function skipWhatNobodySees() {
    waiting = waiting.filter(({ text, drawn }) => {
      if (drawn || waitingLength <= MOST_AT_ONCE) return true;
      waitingLength -= text.length;
      return false;
    });
  }

  return {
    /** `drawn` is called once the text is on the screen, and everything before it. */
    write(text: string, drawn?: () => void) {
      waiting.push({ text, drawn });
      waitingLength += text.length;
      if (waitingLength > MOST_WAITING) skipWhatNobodySees();
      drawNext();
    },
    clear() {
      waiting = [];
      waitingLength = 0;
    },
  };
}
