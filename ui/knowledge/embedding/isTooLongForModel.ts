const TOO_LONG = /context (?:length|window|size)|maximum.*tokens|too many tokens|token limit|input (?:is )?too (?:long|large)|too large to process|expected maxLength|exceeds? the (?:maximum|model|input|token)|(?:less|fewer) than \d+ tokens|too many input tokens|input length should be|payload size exceeds/i

/** Each service has its own words for a text that is longer than its model can read. */
export const isTooLongForModel = (error: unknown): boolean => TOO_LONG.test((error as Error).message)
