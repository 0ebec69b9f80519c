/** 16384 is "16K". */
export const formatTokens = (count: number): string => count >= 1024 ? `${Math.round(count / 1024)}K` : String(count)
