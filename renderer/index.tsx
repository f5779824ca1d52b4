import './look.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { TooltipProvider } from './kit/index.ts';

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <StrictMode>
      <TooltipProvider delayDuration={350}>
        <main className="p-6">Trellane</main>
      </TooltipProvider>
    </StrictMode>,
  );
