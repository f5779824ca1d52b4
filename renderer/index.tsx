import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <StrictMode>
      <main style={{ color: '#d4d4d4', font: '13px/20px sans-serif', padding: 24 }}>Trellane</main>
    </StrictMode>,
  );
