import { readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { setTimeout as delay } from 'node:timers/promises'
import type { AxeResults } from 'axe-core'
import { withTimeout } from '#main/foundation/withTimeout.ts'

/** Sends a command of the browser's protocol to one page. */
type PageCall = <T>(method: string, params?: object) => Promise<T>

interface Found {
  x: number
  y: number
  backendNodeId: number
  isDisabled: boolean
}

interface AxNode {
  ignored: boolean
  backendDOMNodeId: number
  name?: { value: string }
  role?: { value: string }
  properties?: { name: string; value: { value: unknown } }[]
}

/** What comes at once costs no more for it, and many browsers run side by side. */
export const PATIENCE_MS = 90_000
/** What is asked about a page while it is first drawn may never be answered. */
const ASKED_AGAIN_MS = 10_000

/** The mouse comes from so many pixels further left, unless it is to lie still as for a double click. */
const WAY = 24

export type Hands = ReturnType<typeof createHands>

/**
 * Eyes and hands in a page: elements go by role and accessible name, as somebody with a
 * screen reader finds them. Whatever looks for something waits for it. `errors` holds
 * what went wrong in the page.
 */
export function createHands(call: PageCall, errors: readonly string[]) {
  async function evaluate<T>(expression: string, options: { replMode?: boolean } = {}): Promise<T> {
    const { result, exceptionDetails } = await call<{
      result: { value: T }
      exceptionDetails?: { exception?: { description?: string }; text: string }
    }>('Runtime.evaluate', {
      expression,
      returnByValue: true,
      awaitPromise: true,
      userGesture: true,
      ...options,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async function waitFor<T>(
    find: () => Promise<T | undefined>,
    missing: string,
    within = PATIENCE_MS,
  ): Promise<T> {
    const end = Date.now() + within
    // Each question takes processor time from what it waits for.
    for (let pause = 20; ; pause = Math.min(pause * 1.25, 150)) {
      let failure: unknown
      // A page that is being replaced by the next has nothing to ask.
      const found = await find().catch(error => {
        failure = error
      })
      if (found !== undefined) return found as T
      if (Date.now() > end) throw new Error([missing, ...errors].join('\n'), { cause: failure })
      await delay(pause)
    }
  }

  const ask: PageCall = (method, params) =>
    withTimeout(call(method, params), ASKED_AGAIN_MS, () => {
      throw new Error(`No answer to ${method}`)
    })

  async function query(role: string, name?: string): Promise<AxNode[]> {
    const { root } = await ask<{ root: { backendNodeId: number } }>('DOM.getDocument', { depth: 0 })
    const { nodes } = await ask<{ nodes: AxNode[] }>('Accessibility.queryAXTree', {
      backendNodeId: root.backendNodeId,
      role,
      accessibleName: name,
    })
    return nodes.filter(node => !node.ignored)
  }

  function find(role: string, name: string): Promise<Found> {
    return waitFor(async () => {
      const [found] = await query(role, name)
      if (!found) return undefined
      const backendNodeId = found.backendDOMNodeId
      try {
        await ask('DOM.scrollIntoViewIfNeeded', { backendNodeId })
        const { model } = await ask<{ model: { border: number[] } }>('DOM.getBoxModel', { backendNodeId })
        const [left = 0, top = 0, , , right = 0, bottom = 0] = model.border
        const isDisabled = found.properties?.some(({ name, value }) => name === 'disabled' && value.value)
        return {
          x: (left + right) / 2,
          y: (top + bottom) / 2,
          backendNodeId,
          isDisabled: Boolean(isDisabled),
        }
      } catch {
        // Drawn again or not laid out yet.
        return undefined
      }
    }, `No ${role} named "${name}" in the page`)
  }

  /** Like a person, a click waits until its element is enabled and has stopped moving. */
  function aimAt(role: string, name: string): Promise<Found> {
    let before: Found | undefined
    return waitFor(async () => {
      const now = await find(role, name)
      const standsStill = now.x === before?.x && now.y === before.y
      before = now
      return standsStill && !now.isDisabled ? now : undefined
    }, `The ${role} named "${name}" stays disabled or keeps moving`)
  }

  async function click(
    role: string,
    name: string,
    {
      button = 'left',
      count = 1,
      isStill = false,
    }: { button?: 'left' | 'right' | 'middle'; count?: number; isStill?: boolean } = {},
  ): Promise<void> {
    const { x, y } = await aimAt(role, name)
    if (!isStill) await call('Input.dispatchMouseEvent', { type: 'mouseMoved', x: x - WAY, y })
    await call('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
    for (let clickCount = 1; clickCount <= count; clickCount++) {
      await call('Input.dispatchMouseEvent', { type: 'mousePressed', x, y, button, clickCount })
      await call('Input.dispatchMouseEvent', { type: 'mouseReleased', x, y, button, clickCount })
    }
  }

  /** A key by the name that `KeyboardEvent.key` gives it, such as "Tab" or "Control+Shift+a". */
  async function press(keys: string): Promise<void> {
    const [key = '', ...modifiers] = keys.split('+').reverse()
    const isLetter = /^[a-z]$/i.test(key)
    const params = {
      key: key === 'Space' ? ' ' : key,
      code: isLetter ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key,
      windowsVirtualKeyCode: VIRTUAL_KEYS[key] ?? key.toUpperCase().charCodeAt(0),
      modifiers: modifiers.reduce(
        (sum, name) => sum + ({ Alt: 1, Control: 2, Meta: 4, Shift: 8 }[name] ?? 0),
        0,
      ),
      text:
        { Enter: '\r', Space: ' ' }[key] ?? (key.length === 1 && modifiers.length === 0 ? key : undefined),
    }
    await call('Input.dispatchKeyEvent', { ...params, type: params.text ? 'keyDown' : 'rawKeyDown' })
    await call('Input.dispatchKeyEvent', { ...params, type: 'keyUp' })
  }

  return {
    errors,
    evaluate,
    click,
    press,

    /** Waits until the expression is true in the page. */
    async until(expression: string, within = PATIENCE_MS): Promise<void> {
      // A document that is still loading has no body to ask.
      const test = async () =>
        (await evaluate<boolean>(`Boolean(document.body && (${expression}))`)) || undefined
      await waitFor(test, `Not true in the page: ${expression}`, within)
    },

    /** True once an element with this role and name is there; fails when none comes. */
    async sees(role: string, name: string): Promise<boolean> {
      return Boolean(await find(role, name))
    },

    /** Waits until no such element is there any more. */
    async misses(role: string, name: string): Promise<boolean> {
      const isGone = async () => (await query(role, name)).length === 0 || undefined
      return waitFor(isGone, `There is still a ${role} named "${name}"`)
    },

    /** The accessible names of all elements with this role, in the order of the document. */
    async names(role: string): Promise<string[]> {
      return (await query(role)).map(node => node.name?.value ?? '')
    },

    /** What can be read in the page. */
    text: () => evaluate<string>('document.body.innerText'),

    /** Types into whatever has the focus. */
    async type(text: string): Promise<void> {
      await call('Input.insertText', { text })
    },

    /** Writes a word as an input method does, which shows each of these before the last one stays. */
    async compose(...steps: string[]): Promise<void> {
      await call('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
      for (const text of steps)
        await call('Input.imeSetComposition', {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        })
      await call('Input.insertText', { text: steps.at(-1) })
    },

    /** Replaces what stands in a field; `role` as in `click`. */
    async fill(name: string, text: string, role = 'textbox'): Promise<void> {
      const { backendNodeId } = await find(role, name)
      await call('DOM.focus', { backendNodeId })
      await call('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['selectAll'] })
      await call('Input.dispatchKeyEvent', { type: 'keyUp' })
      if (text) await call('Input.insertText', { text })
      else await press('Delete')
    },

    async screenshot(file: string): Promise<void> {
      const { data } = await call<{ data: string }>('Page.captureScreenshot', { format: 'png' })
      await writeFile(file, data, 'base64')
    },

    /** What the accessibility checker finds wrong, a line each. */
    async accessibilityFaults(): Promise<string[]> {
      await evaluate(await axeSource())
      // Halfway through a transition a color is one that nobody chose.
      const violations = await evaluate<AxeResults['violations']>(`(async () => {
        const still = new CSSStyleSheet()
        still.replaceSync('*, ::before, ::after, ::backdrop { transition: none !important }')
        document.adoptedStyleSheets.push(still)
        const { violations } = await axe.run({ resultTypes: ['violations'] })
        still.disabled = true
        return violations
      })()`)
      return violations.flatMap(({ id, nodes }) =>
        nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')}\n  ${failureSummary}`),
      )
    },
  }
}

const VIRTUAL_KEYS: Record<string, number> = {
  Enter: 13,
  Escape: 27,
  Space: 32,
  Tab: 9,
  Backspace: 8,
  Delete: 46,
  End: 35,
  Home: 36,
  PageUp: 33,
  PageDown: 34,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  F5: 116,
  F6: 117,
  F10: 121,
}

/** Waits until the test holds; for what the main process or the system does in its own time. */
export async function eventually(test: () => unknown, what: string, within = PATIENCE_MS): Promise<void> {
  const end = Date.now() + within
  while (!(await test())) {
    if (Date.now() > end) throw new Error(`It did not come to it: ${what}`)
    await delay(20)
  }
}

async function axeSource(): Promise<string> {
  return readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
}
