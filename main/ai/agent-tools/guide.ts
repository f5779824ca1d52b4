import { z } from 'zod';
import { SafeToolError } from '../../base/errors/index.ts';
import { trellaneGuide } from '../../context/runtime-content/index.ts';
import { defined, type Tool } from './tool.ts';

/** Hands out the app's own manual for agents. */
export const guideTool: Tool = {
  definition: defined(
    'trellane_help',
    'Reads the packaged guide to this app. Start with "trellane.md", then ask for the exact module file names that it lists. Never guess interface labels from developer documentation or by inspecting the app.',
    z.strictObject({ path: z.string() }),
  ),
  run({ path }) {
    const content = typeof path === 'string' ? trellaneGuide.get(path) : undefined;
    if (content === undefined) throw new SafeToolError('Choose an exact module from trellane.md.');
    return { path, content };
  },
};
