import { createContext, type ReactNode, useContext } from 'react';
import { createPortal } from 'react-dom';

/** Where the frame keeps a place for the main button of its step. */
export const PrimaryActionPlace = createContext<HTMLElement | null>(null);

/** A step's main button, in the frame's footer. */
export function PrimaryAction({ children }: { children: ReactNode }) {
  const place = useContext(PrimaryActionPlace);
  return place ? createPortal(children, place) : children;
}
