/** Why a website can't be exported, in one sentence for the person. */
export class ExportFault extends Error {}
