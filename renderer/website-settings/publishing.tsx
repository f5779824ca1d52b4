import { useEffect, useEffectEvent } from 'react';
import { DeliverySettings, useDelivery } from '../delivery/index.ts';

interface PublishingProps {
  siteId: string;
  /** The person has just asked for a staging website under "Connections". */
  wantsStaging: boolean;
  onStagingChosen: () => void;
}

export function Publishing({ siteId, wantsStaging, onStagingChosen }: PublishingProps) {
  const delivery = useDelivery(siteId);
  const isAsked = wantsStaging && delivery.isLoaded;
  const chooseStaging = useEffectEvent(() => {
    // A setup that is under way goes on.
    if (!delivery.control.isPending) delivery.chooseStaging();
    onStagingChosen();
  });
  useEffect(() => {
    if (isAsked) chooseStaging();
  }, [isAsked]);
  return <DeliverySettings delivery={delivery} />;
}
