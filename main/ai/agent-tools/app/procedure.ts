import { z } from 'zod';
import { systemAuthoringProcedure } from '../../../context/runtime-content/index.ts';
import { appTool, NOWHERE } from './app-tool.ts';

export const procedureTool = appTool(
  'trellane_procedure',
  'Reads the whole Brightfen procedure for writing a skill, an agent or a schedule. Read it before you write one. It only informs: it gives no tools, and saves, activates and schedules nothing.',
  z.strictObject({ kind: z.enum(['skill', 'agent', 'schedule']) }),
  NOWHERE,
  (_, { kind }) => ({ procedure: systemAuthoringProcedure(kind), readOnly: true }),
);
