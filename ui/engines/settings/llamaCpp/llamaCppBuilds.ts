/*
 * Turns the system's flags into the list of builds to choose from, and a variant's id into a
 * label. Both read the same table, so a variant has one label wherever it is shown.
 */
import type { DesktopFlags } from '#shared/desktopApi.ts'
import type { LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { EngineBuild } from '../serviceMenu.ts'

const BUILDS: Record<LlamaCppVariant, Omit<EngineBuild, 'id'>> = {
  'cpu': { label: 'CPU', icon: 'tabler:cpu' },
  'vulkan': { label: 'Vulkan', icon: 'simple-icons:vulkan' },
  'cuda-12.4': { label: 'NVIDIA CUDA 12', icon: 'IconNvidia' },
  'cuda-13.3': { label: 'NVIDIA CUDA 13', icon: 'IconNvidia' },
  'cuda-13.4': { label: 'NVIDIA CUDA 13', icon: 'IconNvidia' },
  'rocm': { label: 'AMD ROCm', icon: 'tabler:brand-amd' },
  'opencl': { label: 'OpenCL (Adreno)', icon: 'file-icons:opencl' },
  'sycl': { label: 'Intel SYCL', icon: 'file-icons:khronos' },
}

export const labelOfBuild = (variant?: LlamaCppVariant): string | undefined => variant && BUILDS[variant]?.label

type System = Pick<DesktopFlags, 'isMac' | 'isWin' | 'isWinArm64'>

/**
 * The two CUDA 13 variants share a label, which stays unambiguous because no list holds both.
 */
function variantsFor({ isMac, isWin, isWinArm64 }: System): LlamaCppVariant[] {
  // Must come before the check for Windows, which would otherwise give a Mac the CPU and Vulkan
  // builds of the last remaining system.
  if (isMac)
    return []
  if (!isWin)
    return ['cpu', 'vulkan']
  return isWinArm64 ? ['cpu', 'cuda-13.4', 'opencl'] : ['cpu', 'cuda-12.4', 'cuda-13.3', 'vulkan', 'rocm', 'sycl']
}

/** The builds for this machine; none if there is only one. */
export const llamaCppBuilds = (system: System): EngineBuild<LlamaCppVariant>[] => variantsFor(system).map(id => ({ id, ...BUILDS[id] }))

/** On Windows the libraries for NVIDIA's cards come in an archive of their own. */
export const needsCudaRuntime = (variant?: string): boolean => Boolean(variant?.startsWith('cuda-'))
