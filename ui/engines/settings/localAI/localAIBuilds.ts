import type { DesktopFlags } from '#shared/desktopApi.ts'
import type { LocalAIServiceVariant } from '#shared/engines/localAI.ts'
import type { EngineBuild } from '../serviceMenu.ts'

const LABELS: Record<LocalAIServiceVariant, string | undefined> = { cuda: 'NVIDIA CUDA', rocm: 'AMD ROCm', cpu: 'CPU', arm64: undefined }

export const labelOfBuild = (variant?: LocalAIServiceVariant): string | undefined => variant && LABELS[variant]

/** The builds for this machine; none if there is only one. The CUDA build also runs without a card by NVIDIA. */
export function localAIBuilds(
  { isMac, isWinArm64, isLinuxArm64 }: Pick<DesktopFlags, 'isMac' | 'isWinArm64' | 'isLinuxArm64'>,
): EngineBuild<'cuda' | 'rocm'>[] {
  return isMac || isWinArm64 || isLinuxArm64
    ? []
    : [{ id: 'cuda', label: 'CUDA', icon: 'IconNvidia' }, { id: 'rocm', label: 'ROCm', icon: 'tabler:brand-amd' }]
}
