/**
 * Adds an optional logo to both model providers and single model configurations.
 */
export default `
ALTER TABLE languageModelsProviders ADD logo TEXT;
--> statement-breakpoint
ALTER TABLE languageModelConfigs ADD logo TEXT;
`
