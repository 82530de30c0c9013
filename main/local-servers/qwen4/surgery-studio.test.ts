/*
 * Runs the studio's calls on a temporary home folder, with a hand-made server snapshot and popout
 * but real job storage and file inspection. The steps build on each other: an empty home, then an
 * adapter on disk, then one named by the server, then orders. The adapter file written early is
 * reused at the end, so the order counts.
 */
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { JsonRecord } from '#shared/json/fields.ts'
import { CommissionedJobs } from '../../models/surgery/commissioned-jobs.ts'
import { type Studio, surgeryStudioInvokes } from './surgery-studio.ts'

test('the studio shows what this computer has, and keeps what was ordered', async () => {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'studio-'))
  onTestFinished(() => rm(homeDir, { recursive: true }))
  let activeLoraPath: string | null = null
  const studio = {
    homeDir,
    qwen4: { getServerSnapshot: () => ({ activeLoraPath }) },
    popout: { isOpen: () => false, setPoppedOut: (poppedOut: boolean) => poppedOut },
    jobs: new CommissionedJobs(homeDir),
  } as Studio
  const invokes = surgeryStudioInvokes(() => studio)
  const look = async (more = {}) => (await invokes.surgeryStudioGetSnapshot!(more)).snapshot
  expect(await look()).toMatchObject({ source: 'desktop_ipc', recentCommissionedJobs: [], editedTensorCount: 100 })

  const corvane = path.join(homeDir, '.vantrel/models/qwen4-35b-a3b/corvane-lora/adapter_model.safetensors')
  const header = JSON.stringify({ 'model.layers.7.self_attn.q_proj.lora_A.weight': { dtype: 'F32', shape: [8, 64] } })
  await mkdir(path.dirname(corvane), { recursive: true })
  // A safetensors file opens with its header's length in eight little-endian bytes. The header has
  // 80 characters, so one character and seven zeros do; from 128 on, UTF-8 would spend two bytes
  // on that character.
  await writeFile(corvane, `${String.fromCharCode(header.length)}${'\0'.repeat(7)}${header}`)
  expect(await look({ selectedArmId: 'arm2_corvane' })).toMatchObject({
    source: 'live_runtime',
    editedTensorCount: 1,
    frozenTensorCount: 881,
    arms: [{ adapterPath: null }, { adapterPath: corvane, sourceTag: 'on_disk' }, { adapterPath: null }],
    marketplace: [{ installedLocalPath: null }, { installedLocalPath: corvane }, { installedLocalPath: null }],
  })
  // The snapshot getter reads this variable at each call. A path without the .safetensors ending
  // is not measured, so the recorded figures return.
  activeLoraPath = '/adapters/kind.gguf'
  expect(await look()).toMatchObject({ source: 'desktop_ipc', arms: [{}, {}, { adapterPath: activeLoraPath }] })
  await expect(invokes.surgeryStudioInspectAdapter!({ adapterPath: ' ' })).rejects.toThrow('adapterPath is required.')

  const order = (more: JsonRecord) => invokes.surgeryStudioCommissionJob!(more)
  // Both orders write to one list at once, and neither may get lost. The cap of -5 is raised to 0;
  // the missing one becomes 1500.
  const [first] = await Promise.all([order({}), order({ modelFamily: 'ergo', usdCapCents: -5 })])
  expect(first).toMatchObject({ job: { status: 'queued', usdCapCents: 1500 }, spec: { price_msat: 1_500_000 } })
  const jobs = [{ modelFamily: 'ergo', usdCapCents: 0 }, { modelFamily: 'qwen4' }]
  expect(await look()).toMatchObject({ recentCommissionedJobs: jobs })
  // What can't be kept isn't ordered.
  const file = path.join(homeDir, '.vantrel/desktop/surgery-jobs.json')
  expect(JSON.parse(await readFile(file, 'utf8'))).toHaveLength(2)
  await rm(path.dirname(file), { recursive: true })
  // A plain file now sits where the folder belongs, so saving fails, and the order with it.
  await cp(corvane, path.dirname(file))
  await expect(order({})).rejects.toThrow()
})
