import { closeSync } from 'node:fs';

let staysWithoutInput = false;

/** The real tools end with their input, except while they are caught up in something. */
export function inputEnded() {
  if (!staysWithoutInput) process.exit(0);
}

export function stayWithoutInput() {
  staysWithoutInput = true;
  setInterval(() => {}, 60_000);
}

/** Hears nothing more from the app after this answer, and lives on. */
export function closeInput() {
  stayWithoutInput();
  setImmediate(() => {
    process.stdin.destroy();
    // Node leaves the system's own side of it open.
    setImmediate(() => closeSync(0));
  });
}
