import { useEffect, useState } from 'react';

const ASK_EVERY = 2000;

/** Whether the browser extension is connected to the app, and why one that has tried is not. */
export function useExtension(isWanted: boolean) {
  const [connection, setConnection] = useState({ ready: false, failed: false, problem: '' });
  useEffect(() => {
    if (!isWanted || !window.trellane) return;
    const { registration } = window.trellane;
    let shown = true;
    const ask = async () => {
      const answered = await registration('extension').then(
        (answer) => {
          const { ready, problem } = Object(answer) as { ready?: unknown; problem?: unknown };
          return { ready: ready === true, failed: false, problem: String(problem ?? '') };
        },
        () => ({ ready: false, failed: true, problem: '' }),
      );
      if (shown) setConnection(answered);
    };
    void ask();
    const timer = setInterval(ask, ASK_EVERY);
    return () => {
      shown = false;
      clearInterval(timer);
    };
  }, [isWanted]);
  return connection;
}
