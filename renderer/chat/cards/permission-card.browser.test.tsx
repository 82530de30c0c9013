/*
 * Draws the cards that ask for permission in a real browser, since what is tested is layout: the
 * order of words, the places of buttons and what stays visible in a small window. Most cases
 * measure boxes on the page, so they need the real styles of the kit. wantedCall turns each
 * permission into what its card shows.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { McpElicitationCard } from './mcp-elicitation-card.tsx'
import { PermissionCard } from './permission-card.tsx'
import { QuestionCard } from './question-card.tsx'
import { wantedCall } from './wanted-call.ts'

test('whoever allows a change sees the whole path of its file, and once', () => {
  const drawnFor = (file: string) => {
    // The path stands four times in the diff and once more in resources, so finding it once on the
    // card proves that the raw diff headers are not drawn.
    const diff = `diff --git a${file} b${file}\n--- a${file}\n+++ b${file}\n@@ -0,0 +1 @@\n+make\n`
    const permission = { id: 'p', sessionId: 's', action: 'edit', resources: [file], message: '', diff }
    const draw = () => (
      <PermissionCard permission={permission} wanted={wantedCall(permission)} submitting={false} onAnswer={() => {}} />
    )
    // Splitting by the path gives one piece more than there are matches, hence the minus one.
    return show(Stage, { draw }).element.textContent.split(file).length - 1
  }
  expect(['/etc/hosts', '/home/ada/other/.git/hooks/pre-commit'].map(drawnFor)).toEqual([1, 1])
})

test('names in Hebrew keep their places in a command', () => {
  const permission = { id: 'p', sessionId: 's', action: 'shell', resources: ['mv דוחות ישן "שני שמות"'], message: '' }
  const draw = () => (
    <PermissionCard permission={permission} wanted={wantedCall(permission)} submitting={false} onAnswer={() => {}} />
  )
  // Each word sits in its own bdi, which isolates its direction. Without that, neighbouring Hebrew
  // words would run from right to left and swap places. A quoted name with a space stays one word.
  const words = [...show(Stage, { draw }).element.querySelectorAll('li bdi')]
  expect(words.map(({ textContent }) => textContent)).toEqual(['mv', 'דוחות', 'ישן', '"שני שמות"'])
  const places = words.map((word) => word.getBoundingClientRect().left)
  // toSorted returns a copy; sorting in place would compare the array with itself.
  expect(places).toEqual(places.toSorted((a, b) => a - b))
})

test('however long a command is, and however low the window, one sees why one is asked', async () => {
  await page.viewport(680, 413)
  // The line that matters comes last, after forty harmless ones, so the command alone would push
  // the reason and the buttons out of a low window.
  const command = `${"echo 'Step by step.'\n".repeat(40)}rm -rf /home/ada/projects`
  const reasons = ['It removes /home/ada/projects.']
  const permission = { id: 'p', sessionId: 's', action: 'shell', resources: [command], message: '', reasons }
  const draw = () => (
    <PermissionCard permission={permission} wanted={wantedCall(permission)} submitting={false} onAnswer={() => {}} />
  )
  const { element } = show(Stage, { draw })
  const boxOf = (testId: string) => element.querySelector(`[data-testid="${testId}"]`)!.getBoundingClientRect()
  const [card, reason, answer] = ['app-permission-card-p', 'permission-reasons', 'permission-once'].map(boxOf)
  // More than 15 pixels means the reason was not squeezed away to make room for the command.
  expect(reason!.height).toBeGreaterThan(15)
  // From top to bottom: the card's edge, the reason, the answer button, the card's lower edge.
  expect([reason!.top > card!.top, answer!.top > reason!.bottom, answer!.bottom < card!.bottom]).toEqual([
    true,
    true,
    true,
  ])
})

test.each([320, 700])('where one card refuses, no other allows anything, in %i pixels', async (width) => {
  await page.viewport(width, 900)
  const call = { id: 'p', sessionId: 's', message: '' }
  // The three differ in what they offer: no lasting rule, a short one, and one with a name of over
  // sixty characters that strains the narrow width.
  const permissions = [
    { ...call, action: 'shell', resources: ['rm -rf build'], suppressAlwaysAllowRule: true },
    { ...call, action: 'shell', resources: ['cat /etc/hosts'], always: ['cat /etc/hosts'] },
    { ...call, action: 'webfetch', resources: ['a'], always: [`https://${'long-'.repeat(12)}name.test/`] },
  ]
  const question = { title: 'Plan', message: '', fields: [] }
  const draw = () => (
    <>
      {permissions.map((permission, index) => (
        <PermissionCard
          key={index}
          permission={permission}
          wanted={wantedCall(permission)}
          submitting={false}
          onAnswer={() => {}}
        />
      ))}
      <QuestionCard {...question} questionId="q" sessionId="s" />
      <McpElicitationCard {...question} requestKey="r" mode="form" />
    </>
  )
  const { element } = show(Stage, { draw })
  const buttons = [...element.querySelectorAll('.vx-request-actions button')]
  const isRefusal = ({ textContent }: Element) => /^(?:Deny|Cancel|Decline)$/.test(textContent)
  const refusals = buttons.filter(isRefusal).map((button) => button.getBoundingClientRect().right)
  const others = buttons.filter((button) => !isRefusal(button)).map((button) => button.getBoundingClientRect())
  // The elicitation card brings two refusals, Cancel and Decline, and one Submit; the other four
  // cards bring the rest. Fixed counts keep the comparison below from passing because a button was
  // missing.
  expect([refusals.length, others.length]).toEqual([6, 7])
  // Compared across all cards and not within each: the rightmost edge of a refusal lies left of
  // the leftmost other button. A click at the place of one card's refusal therefore can't land on
  // another card's consent.
  expect(Math.max(...refusals)).toBeLessThan(Math.min(...others.map(({ left }) => left)))
  expect(Math.max(...others.map(({ right }) => right))).toBeLessThan(width)
})
