import { FetchJobLog, FollowEnd, JobCard, type JobCardShape } from './example/job-card.tsx'
import { component, type Handlers, Port, set, tagged } from './index.ts'

// Mistakes that the compiler must find. Nothing imports this file: checking the types is its test.

const Msg = tagged<JobCardShape['messages']>()

export const handlers = {
  // @ts-expect-error a misspelt field
  ChangedNote: (model, { value }) => set(model, { noet: value }),
  // @ts-expect-error a command whose result is not turned into a message
  Ticked: (model, _, { jobId }) => [model, FetchJobLog({ jobId })],
  // @ts-expect-error an event that lacks a field
  ClickedStop: (model, _, { jobId }) => [model, { _tag: 'Stopped', jobId }],
} satisfies Partial<Handlers<JobCardShape>>

export const misspeltTag = {
  // @ts-expect-error an unknown tag
  LogLoded: () => ({ lines: [], note: '', error: null, copies: 0 }),
} satisfies Partial<Handlers<JobCardShape>>

export const Incomplete = component<JobCardShape>('Incomplete', {
  init: () => ({ lines: [], note: '', error: null, copies: 0 }),
  // @ts-expect-error the other messages have no handler
  update: { Ticked: (model) => model },
  view: ({ send }) => {
    // @ts-expect-error a payload is missing
    send(Msg.ChangedNote())
    return (
      <>
        {/* @ts-expect-error there is no such event */}
        <JobCard jobId="1" running onStoped={() => {}} />
        {/* @ts-expect-error the event has no such field */}
        <JobCard jobId="1" running onStopped={({ reason }) => reason} />
        {/* @ts-expect-error the port needs arguments */}
        <Port of={FollowEnd}>
          <pre />
        </Port>
      </>
    )
  },
})
