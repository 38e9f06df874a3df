/*
 * Sends a mail's data to an HTTP endpoint that the user has configured. A rule's action looks up
 * the endpoint, renders the body once and passes it to the retry loop, while the test button makes
 * a single attempt with a made-up mail. Both end in `sendWebhook`, which turns a failed request
 * into a `Delivery` instead of throwing. Its status decides on success and on the scope of a
 * failure, and its `isUnsent` tells whether the mail may be sent later without arriving twice.
 */
import { createHmac } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { TestResult, WebhookEndpoint } from '../channels.ts'
import { getConfig } from '../configs.ts'
import { type EntryListRule, isBlank, isOutside } from '../entryLists.ts'
import { appExit, httpRequest, isPutOff, isSuccess } from '../httpRequest.ts'
import { networkErrorMessage } from '../networkErrorMessage.ts'
import { actionFields, type IntegrationProvider, notSetUp, targetFailure, testContext } from '../provider.ts'
import { renderTemplate } from './payloadTemplate.ts'

const TIMEOUT_MS = { min: 1000, byDefault: 10_000, max: 30_000 }
const MAX_RETRIES = 3
/**
 * Doubled for each further retry: 1, 2 and 4 seconds.
 */
const FIRST_RETRY_MS = 1000
const MAX_ANSWER_BYTES = 4096
const MAX_ANSWER_SHOWN = 200
/** With these the endpoint refuses one mail; with any other status it does not work. */
const ITEM_REJECTION_STATUSES = [400, 409, 413, 422]
const TEST_TEMPLATE = '{"test": true, "source": "Pendravell"}'
const RESULT = 'settings.integrations.webhooks.result'

/**
 * Each check is true when its field is wrong. Method may be left out, as sending falls back to
 * POST.
 */
export const WEBHOOK_ENDPOINT_RULE: EntryListRule = {
  key: 'endpoints',
  checks: ({ name, url, method, timeoutMs, retryCount }) => ({
    name: isBlank(name),
    url: isBlank(url),
    urlInvalid: !isBlank(url) && !webAddress(textOf(url)),
    method: Boolean(method) && method !== 'POST' && method !== 'PUT',
    timeout: isOutside(timeoutMs, TIMEOUT_MS.min, TIMEOUT_MS.max),
    retries: isOutside(retryCount, 0, MAX_RETRIES),
  }),
}

/** The status is 0 when nothing was answered; `message` tells the user either way. */
interface Delivery {
  status: number
  message: string
  answer?: string
  /**
   * True only if the endpoint cannot have taken the mail in.
   */
  isUnsent?: boolean
}

export const webhookProvider: IntegrationProvider = {
  name: 'Webhooks',
  description: 'Send HTTP notifications to Slack, Discord, Teams, or any custom endpoint.',

  async executeAction(value, context, { signal }) {
    // The rule stores just the id, so the endpoint may have been deleted or switched off since;
    // each case gets its own message.
    const { endpointId, ruleName } = actionFields(value, 'endpointId')
    if (!endpointId) return targetFailure(t(`${RESULT}.noEndpoint`))
    const endpoint = getConfig('webhooks').settings.endpoints?.find(({ id }) => id === endpointId)
    if (!endpoint) return targetFailure(t(`${RESULT}.endpointNotFound`))
    const { name } = endpoint
    if (!endpoint.enabled) return notSetUp(t(`${RESULT}.endpointDisabled`, { name }))

    const body = renderTemplate(endpoint.payloadTemplate ?? '', context, textOf(ruleName))
    const { status, message, isUnsent } = await executeWebhookWithRetry(endpoint, body, signal)
    if (isSuccess(status)) return { success: true }
    console.warn(`[webhooks] "${name}": ${message}`)
    // An `item` failure concerns this mail alone, a `target` failure the endpoint. Status 0 is in
    // no list, so a network error counts against the endpoint.
    return {
      success: false,
      error: t(`${RESULT}.actionFailed`, { name, reason: message }),
      failureScope: ITEM_REJECTION_STATUSES.includes(status) ? 'item' : 'target',
      isUnsent,
    }
  },
}

/** One attempt with a made-up mail, for an endpoint that need not be stored. */
export async function testWebhook(endpoint: WebhookEndpoint | undefined): Promise<TestResult> {
  if (!endpoint?.url) return { success: false, message: t('settings.integrations.webhooks.noUrl') }
  const context = testContext({
    preview: 'This is a test email to verify your webhook endpoint.',
    tags: [{ id: 1, name: 'Test' }],
  })
  // An empty template is replaced as well, so the test has a JSON body to send.
  const body = renderTemplate(endpoint.payloadTemplate || TEST_TEMPLATE, context, 'Test Rule')
  const { status, message, answer } = await sendWebhook(endpoint, body)
  const success = isSuccess(status)
  // The answer helps to find a mistake in the template, so it is shown for a failure only, and cut
  // short.
  const shown = !success && answer?.trim().slice(0, MAX_ANSWER_SHOWN)
  return { success, message: shown ? `${message}\n${t(`${RESULT}.response`, { body: shown })}` : message }
}

/** A cancel ends the waits, never an attempt in flight. */
async function executeWebhookWithRetry(
  endpoint: WebhookEndpoint,
  body: string,
  signal = appExit,
): Promise<Delivery> {
  // A missing or unreadable count means no retry; with the maximum of 3 there are up to four
  // attempts.
  const retries = Math.min(Number(endpoint.retryCount) || 0, MAX_RETRIES)
  let mayHaveArrived = false
  for (let attempt = 0; ; attempt++) {
    const delivery = await sendWebhook(endpoint, body)
    // The mail itself may bring the service down, and would do so again.
    mayHaveArrived ||= !delivery.isUnsent
    // One attempt that may have arrived settles it for all. If the first times out after sending
    // and the second cannot connect, the result is still not unsent, or the mail could arrive
    // twice later.
    delivery.isUnsent = !mayHaveArrived
    // The endpoint has understood and refused, so the same body would fare no better.
    const isRefused = delivery.status >= 400 && delivery.status < 500
    if (isSuccess(delivery.status) || isRefused || attempt >= retries) return delivery
    // An abort rejects the wait; the last delivery is then returned as the result.
    const goesOn = await wait(FIRST_RETRY_MS * 2 ** attempt, true, { signal }).catch(() => false)
    if (!goesOn) return delivery
  }
}

async function sendWebhook(endpoint: WebhookEndpoint, body: string): Promise<Delivery> {
  // A restored backup holds none.
  if (!endpoint.url)
    return { status: 0, message: t('settings.integrations.webhooks.urlMissing'), isUnsent: true }
  const url = webAddress(endpoint.url)
  if (!url) return { status: 0, message: t(`${RESULT}.invalidUrl`) }
  // Missing or 0 gives 10 seconds, and more than 30 is cut to 30. The limit holds for silence and
  // for the whole request alike.
  const limitMs = Math.min(endpoint.timeoutMs || TIMEOUT_MS.byDefault, TIMEOUT_MS.max)
  // Signs the exact text that is sent, so the receiver must compute its HMAC over the raw body,
  // before parsing it.
  const signature = endpoint.secret && createHmac('sha256', endpoint.secret).update(body).digest('hex')
  try {
    const { status, body: answer } = await httpRequest(url, {
      method: endpoint.method || 'POST',
      headers: { ...endpoint.headers, ...(signature && { 'X-Pendravell-Signature': `sha256=${signature}` }) },
      body,
      maxBytes: MAX_ANSWER_BYTES,
      idleMs: limitMs,
      deadlineMs: limitMs,
      timeoutMessage: 'Webhook request timed out',
    })
    const message = t(`${RESULT}.${isSuccess(status) ? 'ok' : 'httpError'}`, { status })
    return { status, answer, message, isUnsent: isPutOff(status) }
  } catch (error) {
    // Only an explicit `true` counts as unsent; an error that says nothing about it is taken as
    // possibly delivered.
    const { code, isUnsent } = fieldsOf(error)
    const seconds = Math.round(limitMs / 1000)
    const message = code === 'ETIMEDOUT' ? t(`${RESULT}.timeout`, { seconds }) : networkErrorMessage(error)
    return { status: 0, message, isUnsent: isUnsent === true }
  }
}

/**
 * `URL.parse` gives null for unreadable text where the constructor would throw. Schemes other than
 * http and https are refused.
 */
function webAddress(text: string): URL | null {
  const url = URL.parse(text)
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url : null
}
