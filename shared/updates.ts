import { certificateNotTrusted, proxyInTheWay } from './errors/index.ts';

/** What a person reads of an update that failed, by its reason. */
export const updateFailures = {
  unavailable:
    'The update service could not be reached. You can check again now; Trellane by Brightfen also checks automatically every hour.',
  certificate: certificateNotTrusted,
  proxy: proxyInTheWay,
  verification:
    'This update could not be verified and was not installed. Trellane by Brightfen will check for a replacement every hour. You can also check now.',
  preparation:
    'The downloaded update did not finish preparing for installation. Check again to retry now, or leave Trellane by Brightfen open for the next hourly check.',
  permission:
    'The operating system did not allow the update to install. Check again to retry, and approve the system installation prompt if it appears. Trellane by Brightfen also checks every hour.',
  storage:
    'There is not enough free disk space to install this update. Free some space, then check again. Trellane by Brightfen also checks every hour.',
  unknown:
    'The update failed without a recognized cause. Your current Trellane by Brightfen version remains usable. Check again to retry now; automatic checks run every hour.',
} as const;
