import './look.css';
import './no-eval.ts';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { EXTENSION_PAGE } from '../shared/extension-release.ts';
import { App, installQuietScrollbars } from './app/index.ts';
import { recordFailures } from './diagnostics/index.ts';
import { Contained, keepKeyboardPlace, TooltipProvider } from './kit/index.ts';
import { AddExtension } from './sign-in/index.tsx';
import { readKeptWords } from './window/index.ts';

recordFailures();
installQuietScrollbars();
keepKeyboardPlace();
const isExtensionPage = !window.trellane && window.location.pathname === EXTENSION_PAGE;
const place = document.getElementById('root');
const root = place && createRoot(place);
const show = () =>
  root?.render(
    <StrictMode>
      <TooltipProvider delayDuration={350}>
        <Contained>{isExtensionPage ? <AddExtension /> : <App />}</Contained>
      </TooltipProvider>
    </StrictMode>,
  );
void readKeptWords().then(show);
if (import.meta.hot) window.addEventListener('texts-changed', show);
