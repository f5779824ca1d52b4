import {
  skillRequests,
  websiteRepositoryRequests,
  workspaceRepositoryRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { tellChanged } from '../cloud/index.ts';

/** The skills of a workspace, or of one of its websites, may have changed. Tabs are named after them, too. */
export function tellSkillsChanged(org: string) {
  tellChanged(skillRequests.library, { org });
  tellChanged(skillRequests.ofWorkspace, { org });
  tellChanged(skillRequests.ofWebsite, { org });
  tellChanged(skillRequests.pageOfWebsite, { org });
  tellChanged(workspaceRepositoryRequests.snapshot, { org, kind: 'skills' });
  tellChanged(websiteRepositoryRequests.snapshot, { org, kind: 'skills' });
  tellChanged(workspaceRequests.snapshot, { org });
}
