import { systemProcedure } from '../runtime-content/index.ts';

/** The tool server that lets a native run work in the person's Chrome. The AI tool starts it itself. */
export const chromeOperatorServer = {
  name: 'chrome-devtools',
  command: 'npx',
  args: [
    '-y',
    'chrome-devtools-mcp@1.12.0',
    '--autoConnect',
    '--no-usage-statistics',
    '--no-performance-crux',
  ],
};

export const chromeOperatorInstructions = () => systemProcedure('brightfen-chrome-operator');
