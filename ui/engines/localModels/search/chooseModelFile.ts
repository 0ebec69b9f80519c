import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import type { PublicModelFile } from './publicModels.ts'
import { getModelFitBadge } from '../fit/modelFit.ts'

/** What most people take: a quarter of the size, and hardly any worse. */
const USUAL = /^(?:UD-)?Q4_K_M$|^Q4_0$|^MXFP4/

/** The largest file that runs fast. Where none does, the usual one or the only one, if it runs at all. Of an unknown machine nothing is said. */
export function chooseModelFile<File extends Pick<PublicModelFile, 'label' | 'size'>>(files: File[], systemInfo: SystemInfo | null): File | undefined {
  const statusOf = ({ size }: File) => getModelFitBadge(size, systemInfo)?.status
  return files.findLast(file => statusOf(file) === 'full-gpu')
    ?? files.find(file => (files.length === 1 || USUAL.test(file.label)) && statusOf(file) !== 'too-large')
}
