import { createContext, type ReactNode, useContext, useState } from 'react';

type Opener = readonly [HTMLElement | null, (element: HTMLElement | null) => void];

const OpenerContext = createContext<Opener>([null, () => {}]);

/** Knows the button that opens a menu or a list. */
export const WithOpener = ({ children }: { children: ReactNode }) => (
  <OpenerContext value={useState<HTMLElement | null>(null)}>{children}</OpenerContext>
);

export const useOpener = () => useContext(OpenerContext);

/** The part of the page that the button is in: what it opens belongs there for a screen reader. */
export const areaOf = (opener: HTMLElement | null) => opener?.closest<HTMLElement>('main, aside');
