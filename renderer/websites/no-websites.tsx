import { Globe } from 'lucide-react';
import { editsWorkspace } from '../../shared/cloud/index.ts';
import { Button, Empty } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useWorkspace } from '../window/index.ts';
import { AwaitsAccess } from './awaits-access.tsx';

/** Stands where websites are needed and there is none, and leads to where the first one is added. */
export function NoWebsites({ text }: { text: string }) {
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const mayAdd = editsWorkspace(data);
  if (data.awaits_access)
    return (
      <Empty icon={Globe}>
        <AwaitsAccess />
      </Empty>
    );
  return (
    <Empty icon={Globe} text={text}>
      {mayAdd && (
        <Button onClick={() => navigate('websites')}>
          {t('common.WorkspacePanelsAddWebsite')}
        </Button>
      )}
    </Empty>
  );
}
