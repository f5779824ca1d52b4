import { useEffect, useState } from 'react';

const ASK_EVERY = 2000;

/** Whether the browser extension is connected to the app, and why one that has tried is not. */
export function useExtension(isWanted: boolean) {
  const [connection, setConnection] = useState({
    // On the web there is no app to ask.
    isKnown: !window.trellane,
    ready: false,
    failed: false,
    problem: '',
  });
  useEffect(() => {
    if (!isWanted || !window.trellane) return;
    const { registration } = window.trellane;
    let shown = true;
    const ask = async () => {
      const answered = await registration('extension').then(
        (answer) => {
          const { ready, problem } = Object(answer) as { ready?: unknown; problem?: unknown };
          return {
            isKnown: true,
            ready: ready === true,
            failed: false,
            problem: String(problem ?? ''),
          };
        },
        () => ({ isKnown: true, ready: false, failed: true, problem: '' }),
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
