import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { mount } from '../index.ts'
import { FetchJobLog, JobCard } from './job-card.tsx'

test('a job card follows the log and stops the job for a reason', async () => {
  const lines = ['started']
  const onStopped = vi.fn()
  const element = document.body.appendChild(document.createElement('main'))
  const { unmount } = mount(
    JobCard,
    element,
    { jobId: 'job-1', running: true, onStopped },
    FetchJobLog.layer(({ jobId }) => Effect.sync(() => ({ ok: true, lines: [jobId, ...lines] }))),
  )
  const stop = page.getByRole('button', { name: 'Stop' })
  await stop.click()
  await expect.poll(() => element.textContent).toContain('Say why.')
  await expect.poll(() => document.activeElement).toBe(element.querySelector('input'))
  await userEvent.keyboard('stuck')
  await expect.poll(() => element.querySelector('pre')?.textContent).toBe('job-1\nstarted')
  await stop.click()
  expect(onStopped).toHaveBeenCalledExactlyOnceWith({ jobId: 'job-1', note: 'stuck' })
  await unmount()
  expect(element.innerHTML).toBe('')
})
