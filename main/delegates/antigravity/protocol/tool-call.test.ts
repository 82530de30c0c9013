/*
 * Checks how tool calls are named and sorted into plain tools, server tools and helpers, and how
 * plan updates and step lists become entries. The two belong together because a call to
 * `update_steps` is shown as a plan and not as a tool.
 */
import { expect, test } from 'vitest'
import { projectAcpPlanSteps } from './plan.ts'
import { classifyAcpToolCall, isUpdateStepsToolCall } from './tool-call.ts'

// Expected objects are partial. A swarm counts its `tasks` first, so three give `1..3`; without
// them `n` is rounded down, 2.7 to 2. Only the action `add`, in whatever case, starts helpers.
test.each([
  [{ title: 'run mcp_docs_update_steps' }, { toolName: 'update_steps', mcpServer: 'docs', isSubagentTask: false }],
  [
    { title: 'Running invoke_subagent', rawInput: { Prompt: 'Look.' } },
    { toolName: 'Task', title: 'Subagent task' },
  ],
  [{ name: 'x', rawInput: { Prompt: 'Look.', TypeName: 'spy' } }, { input: { subagent_type: 'spy' } }],
  [{ name: 'swarm', rawInput: { action: 'Add', name: 'lint', tasks: [1, 2, 3] } }, { title: 'Swarm @lint-1..3' }],
  [
    { name: 'swarm', rawInput: { action: 'add', n: 2.7 } },
    { title: 'Swarm (2 workers)', isSubagentTask: true },
  ],
  [
    { name: 'swarm', rawInput: { action: 'remove' } },
    { toolName: 'swarm', isSubagentTask: false },
  ],
  [{ title: 'run the tests' }, { toolName: 'run the tests' }],
  [{}, { toolName: 'Tool', title: 'Tool' }],
])('takes %j for %j', (call, expected) => {
  expect(classifyAcpToolCall(call)).toMatchObject(expected)
  // Holds for the first row too: without `run`, its title is `mcp_docs_update_steps`, which is not
  // the agent's own `update_steps`.
  expect(isUpdateStepsToolCall(call)).toBe(false)
})

test('reads plans, and the steps that the agent keeps with a tool', () => {
  // The last step is blank and must disappear; the second has no status and counts as `pending`.
  const steps = [{ title: 'Look', status: 'DONE' }, { text: 'Write', priority: 'high' }, { content: ' ' }]
  const tool = projectAcpPlanSteps({ sessionUpdate: 'tool_call', title: 'Running update_steps', rawInput: { steps } })
  expect(tool?.entries).toEqual([
    { content: 'Look', status: 'completed' },
    { content: 'Write', status: 'pending', priority: 'high' },
  ])
  expect(projectAcpPlanSteps({ sessionUpdate: 'plan', markdown: '# Plan' })).toMatchObject({
    entries: [],
    markdown: '# Plan',
  })
  expect(projectAcpPlanSteps({ sessionUpdate: 'plan', entries: [] })).toBeNull()
  expect(projectAcpPlanSteps({ sessionUpdate: 'tool_call', title: 'read', rawInput: { steps } })).toBeNull()
})
