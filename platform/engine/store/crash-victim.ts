import { writeSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { Effect } from 'effect'
import { startTestEngine } from '../test-engine.ts'

// A program for the recovery test: it works through prompts, tells on standard output what the engine reported as
// done, and waits to be killed.

const tell = (id: string) => writeSync(1, `${id}\n`)

const engine = await startTestEngine({
  database: process.argv[2],
  aside: ({ body }) =>
    body.messages.at(-1).role === 'tool'
      ? ['All ', { until: pause(5) }, 'done.']
      : ['Let me ', { until: pause(5) }, 'look.', { call: 'look', input: {} }, { call: 'look', input: {} }],
  plugin: (plugin) => {
    plugin.tool.hook('execute.after', () => Effect.sleep(3))
    return plugin.tool.transform((tools) =>
      tools.add({
        name: 'look',
        description: 'Looks.',
        input: { type: 'object' },
        execute: () => Effect.as(Effect.sleep(5), { content: 'Nothing.' }),
      }),
    )
  },
})
void engine.event('server.connected').then(async () => {
  for (let number = 1; ; number++) tell((await engine.event('session.tool.success', number)).id)
})
for (;;) {
  tell((await engine.prompt('Look around')).id)
  await pause(10)
  tell((await engine.prompt('And there')).id)
  await engine.wait()
}
