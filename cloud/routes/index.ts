import {
  accountRequests,
  actionRequests,
  admToolsRequests,
  appOperationRequests,
  attemptRequests,
  type CloudRequest,
  chatRequests,
  cloudwaysRequests,
  connectorRequests,
  contextTemplateRequests,
  copyRequests,
  deliverySetupRequests,
  documentRequests,
  explorationRequests,
  gitHubRequests,
  goDaddyRequests,
  handOverRequests,
  hostingRequests,
  hostingToolRequests,
  invitationRequests,
  preparedWorkspaceRequests,
  problemReportRequests,
  registrationRequests,
  replyRequests,
  runningWorkRequests,
  scheduleRequests,
  siteGroundRequests,
  skillRequests,
  studyRequests,
  supportRequests,
  teamRequests,
  websiteAccessRequests,
  websiteAgentRequests,
  websiteRepositoryRequests,
  websiteRequests,
  websiteSourceRequests,
  workspaceRepositoryRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import type { Route, Routes } from '../http/route.ts';
import { accountRoutes } from './account.ts';
import { actionRoutes, attemptRoutes } from './actions.ts';
import { admToolsRoutes } from './adm-tools.ts';
import { appOperationRoutes } from './app-operations.ts';
import { chatRoutes } from './chats.ts';
import { cloudwaysRoutes } from './cloudways.ts';
import { connectorRoutes } from './connectors.ts';
import { contextTemplateRoutes } from './context-template.ts';
import { copyRoutes } from './copies.ts';
import { deliverySetupRoutes } from './delivery-setups.ts';
import { documentRoutes } from './documents.ts';
import { explorationRoutes } from './explorations.ts';
import { goDaddyRoutes } from './godaddy.ts';
import { hostingToolRoutes } from './hosting-tools.ts';
import { hostingRoutes } from './hostings.ts';
import { invitationRoutes } from './invitations.ts';
import { preparedWorkspaceRoutes } from './prepared-workspaces.ts';
import { problemReportRoutes } from './problem-reports.ts';
import { registrationRoutes } from './registration.ts';
import { replyRoutes } from './replies.ts';
import { websiteRepositoryRoutes, workspaceRepositoryRoutes } from './repositories.ts';
import { runningWorkRoutes } from './running-work.ts';
import { scheduleRoutes } from './schedules.ts';
import { siteGroundRoutes } from './siteground.ts';
import { skillRoutes } from './skills.ts';
import { studyRoutes } from './study.ts';
import { supportRoutes } from './support.ts';
import { teamRoutes } from './team.ts';
import { websiteAccessRoutes } from './website-access.ts';
import { websiteAgentRoutes } from './website-agents.ts';
import { gitHubRoutes, handOverRoutes, websiteSourceRoutes } from './website-source.ts';
import { websiteRoutes } from './websites.ts';
import { workspaceRoutes } from './workspaces.ts';

export { APP_OPERATIONS } from './app-operations.ts';
export { REPEATING_OPERATIONS } from './repeating-operations.ts';

/** Each row of a family with its route. */
const family = <Rows extends Record<string, CloudRequest>>(rows: Rows, routes: Routes<Rows>) =>
  Object.entries(rows).map(
    ([name, row]) => [row, routes[name as keyof Rows] as Route<CloudRequest>] as const,
  );

export const ROUTES = [
  ...family(accountRequests, accountRoutes),
  ...family(registrationRequests, registrationRoutes),
  ...family(invitationRequests, invitationRoutes),
  ...family(workspaceRequests, workspaceRoutes),
  ...family(teamRequests, teamRoutes),
  ...family(runningWorkRequests, runningWorkRoutes),
  ...family(preparedWorkspaceRequests, preparedWorkspaceRoutes),
  ...family(hostingRequests, hostingRoutes),
  ...family(explorationRequests, explorationRoutes),
  ...family(admToolsRequests, admToolsRoutes),
  ...family(hostingToolRequests, hostingToolRoutes),
  ...family(cloudwaysRequests, cloudwaysRoutes),
  ...family(siteGroundRequests, siteGroundRoutes),
  ...family(goDaddyRequests, goDaddyRoutes),
  ...family(websiteRequests, websiteRoutes),
  ...family(chatRequests, chatRoutes),
  ...family(workspaceRepositoryRequests, workspaceRepositoryRoutes),
  ...family(websiteRepositoryRequests, websiteRepositoryRoutes),
  ...family(replyRequests, replyRoutes),
  ...family(websiteAccessRequests, websiteAccessRoutes),
  ...family(skillRequests, skillRoutes),
  ...family(scheduleRequests, scheduleRoutes),
  ...family(websiteAgentRequests, websiteAgentRoutes),
  ...family(connectorRequests, connectorRoutes),
  ...family(documentRequests, documentRoutes),
  ...family(contextTemplateRequests, contextTemplateRoutes),
  ...family(copyRequests, copyRoutes),
  ...family(actionRequests, actionRoutes),
  ...family(attemptRequests, attemptRoutes),
  ...family(deliverySetupRequests, deliverySetupRoutes),
  ...family(appOperationRequests, appOperationRoutes),
  ...family(problemReportRequests, problemReportRoutes),
  ...family(studyRequests, studyRoutes),
  ...family(supportRequests, supportRoutes),
  ...family(websiteSourceRequests, websiteSourceRoutes),
  ...family(gitHubRequests, gitHubRoutes),
  ...family(handOverRequests, handOverRoutes),
];
