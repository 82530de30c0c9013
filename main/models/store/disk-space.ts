import { freeDiskBytes } from '../hardware/free-disk-bytes.ts'
import { ModelDiskSpaceError } from './errors.ts'
import type { StoredModel } from './stored-model.ts'

type Named = Pick<StoredModel, 'id' | 'name'>

/** Fails when a disk has no room for so many bytes. */
export async function refuseFullDisk(folder: string, { id, name }: Named, needed: number): Promise<void> {
  const free = await freeDiskBytes(folder)
  // A figure of 0 is that of a disk which couldn't be asked.
  if (free === 0 || free >= needed) return
  const message = `Insufficient free disk space for ${name}: need ${needed} bytes, only ${free} bytes available.`
  throw new ModelDiskSpaceError({ variantId: id, requiredBytes: needed, availableBytes: free, message })
}

/** For a disk that has filled up meanwhile. */
export const fullDisk = ({ id, name }: Named): ModelDiskSpaceError =>
  new ModelDiskSpaceError({
    variantId: id,
    requiredBytes: 0,
    availableBytes: 0,
    message: `Insufficient free disk space for ${name}.`,
  })
