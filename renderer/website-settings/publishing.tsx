import { useEffect } from 'react';
import { DeliverySettings, useDelivery } from '../delivery/index.ts';

interface PublishingProps {
  siteId: string;
  /** The person has asked for a staging website under "Connections". */
  wantsStaging: boolean;
  onStagingStarted: () => void;
}

export function Publishing({ siteId, wantsStaging, onStagingStarted }: PublishingProps) {
  const delivery = useDelivery(siteId, { wantsStaging });
  const { isPending } = delivery.control;
  useEffect(() => {
    if (isPending && wantsStaging) onStagingStarted();
  }, [isPending, wantsStaging, onStagingStarted]);
  return <DeliverySettings delivery={delivery} />;
}
