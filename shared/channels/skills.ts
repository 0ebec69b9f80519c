import type { SkillFrontmatter } from '../skills/skillMd.ts'
import type { IpcStatusResult } from './statusResult.ts'

/** Where a skill was installed from. */
export interface RepoSkillSource {
  type: 'github-repo'
  /** "owner/name". */
  repoId: string
  repoOwner: string
  repoName: string
  /** The skill's folder in the repository; empty for its top. */
  repoPath: string
  repoSkillId: string
  defaultBranch: string
}

export interface SkillInfo {
  /** The name of its folder. */
  skillId: string
  path: string
  skillMdPath: string
  meta: SkillFrontmatter
  source?: RepoSkillSource
}

export interface RepoSkillRequest {
  /** The wanted name of its folder. */
  skillId: string
  repoOwner: string
  repoName: string
  repoPath: string
  /** Relative to `repoPath`, "SKILL.md" among them. */
  files: string[]
  defaultBranch: string
}

export interface AgentLinksRequest {
  /** Every skill that is enabled. */
  enabledSkillIds: string[]
  /** Only the links of these are brought up to date. */
  skillIds?: string[]
}
export interface AgentLinksAnswer { linked: string[], unlinked: string[] }

export interface SkillsRequests {
  'skills:discover': () => IpcStatusResult<{ skills: SkillInfo[], homeDir: string }>
  /** What lies in a coding agent's own folder. */
  'skills:discoverNative': (request: { agentId: string }) => IpcStatusResult<SkillInfo[]>
  'skills:readContent': (request: { skillId: string }) => IpcStatusResult<string>
  'skills:readFiles': (request: { skillId: string }) => IpcStatusResult<string[]>
  /** A copy takes along what lies beside the other skill's "SKILL.md". */
  'skills:create': (request: { name: string, content: string, copyOf?: string }) => IpcStatusResult<SkillInfo>
  'skills:update': (request: { skillId: string, content: string }) => IpcStatusResult<SkillInfo>
  'skills:delete': (request: { skillId: string }) => IpcStatusResult<true>
  'skills:getSkillsDir': () => IpcStatusResult<string>
  'skills:installFromRepo': (request: RepoSkillRequest) => IpcStatusResult<SkillInfo>
  'skills:syncAgentLinks': (request: AgentLinksRequest) => IpcStatusResult<AgentLinksAnswer>
}
