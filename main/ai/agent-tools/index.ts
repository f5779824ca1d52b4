import { isObject } from '../../../shared/parsed.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { chatProgressTools } from '../../context/runtime-content/index.ts';
import { combineTools, type ToolGroup } from '../tool-group/index.ts';
import { appTools } from './app/index.ts';
import { guideTool } from './guide.ts';
import type { AgentToolOptions } from './options.ts';
import { problemReportTool } from './problem-report.ts';
import { questionTool } from './question.ts';
import { projectTools, scheduleTools } from './workflow.ts';

export { currentExploration } from './app/index.ts';
export { serviceConnectorTools, siteConnectorTools } from './connectors/index.ts';
export type { AgentToolOptions } from './options.ts';
export { createPermissions, type Permissions } from './permissions.ts';
export { type WorkStanding, websiteWork } from './website-work.ts';
export { demandPermission, demandYes, withPermission } from './with-permission.ts';

/** The tools that the app itself offers to the agent of a reply. One instance serves one reply. */
export const trellaneTools = (options: AgentToolOptions): ToolGroup =>
  combineTools(
    ownTools(options),
    chatProgressTools(options.showStep, options.signal),
    appTools(options),
  );

function ownTools(options: AgentToolOptions): ToolGroup {
  const tools = [
    ...scheduleTools(options),
    questionTool(options),
    problemReportTool(options),
    guideTool,
    ...projectTools(options),
  ];
  return {
    definitions: tools.map(({ definition }) => definition),
    async call(name, args) {
      options.signal.throwIfAborted();
      const tool = tools.find(({ definition }) => definition.name === name);
      if (!tool) throw new Error('Unknown Trellane tool.');
      if (!isObject(args)) throw new Error('Expected tool arguments.');
      try {
        return await tool.run(args);
      } catch (error) {
        if (error instanceof SafeToolError) return { error: error.message };
        throw error;
      }
    },
  };
}
