import './look.css';
import './no-eval.ts';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { App, installQuietScrollbars } from './app/index.ts';
import { TooltipProvider } from './kit/index.ts';

installQuietScrollbars();
const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <StrictMode>
      <TooltipProvider delayDuration={350}>
        <App />
      </TooltipProvider>
    </StrictMode>,
  );
