/** Public repositories whose skills are offered ready-made, each "owner/name". */
export const builtInSkillRepositories: string[] = ['anthropics/skills', 'huggingface/skills', 'vercel-labs/agent-skills']
