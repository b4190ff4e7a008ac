// The chat with the assistant: one at a time, and it belongs to the connection on which it began. What outside
// AI clients propose is shown in it too, once no answer is being written.

import type { AiEvent } from '../../../shared/ai/ai-event'
import { isAiRowDataAllowed } from '../../../shared/ai/ai-sharing'
import { capHistoryImages, contentText, type AiChatRequest } from '../../../shared/ai/chat'
import { AI_MAX_IMAGES_PER_MESSAGE } from '../../../shared/ai/images'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { errorText } from '../../../shared/errors/error-text'
import { watchHand } from '../../base/hand-rests'
import { ipc } from '../../base/ipc'
import type { Session, SliceOf } from '../session/session'
import { freshId } from '../session/workbench-tab'
import { useUpdateToasts } from '../use-update-toasts'
import { createAgentActions } from '../ai/actions/agent-actions'
import { messagesOf } from '../ai/chat-history'
import {
  appendTurnText,
  streamingTurn,
  type AiTurn,
  type ProposalOrigin,
} from '../session/chat-turn'
import { engineContext } from '../ai/engine-context'
import { pointToProposal } from '../ai/point-to-proposal'
import { schemaForChat } from '../ai/schema-for-chat'
import { tabContext } from '../ai/tab-context'
import type { AiSlice } from '../session/ai'

const SHOW_TEXT_EVERY_MS = 40

const STOPPED = 'The chat was stopped.'
const FAILED = 'The assistant stopped with an error.'

export const createAiSlice: SliceOf<AiSlice> = (set, get, store) => {
  const actions = createAgentActions(store)
  const held = new Map<string, AiEvent[]>() // proposals that wait for their turn, by request
  let handRests = watchHand() // since the last question
  let unshownText = ''
  let showing: ReturnType<typeof setTimeout> | undefined

  function begin(
    requestId: string,
    connectionId: string | null,
    [question, answer]: [Partial<AiTurn>, Partial<AiTurn>],
  ): void {
    set(({ aiChat, aiActions, aiChatConnectionId }) => {
      const goesOn = aiChatConnectionId === connectionId
      const turns: AiTurn[] = [
        { id: freshId(), role: 'user', content: '', ...question },
        { id: freshId(), role: 'assistant', content: '', streaming: true, parts: [], ...answer },
      ]
      return {
        aiChat: goesOn ? [...aiChat, ...turns] : turns,
        aiActions: goesOn ? aiActions : new Map(),
        aiChatConnectionId: connectionId,
        aiPending: true,
        aiRequestId: requestId,
      }
    })
  }

  /** Ends the open request. A request that has ended already changes nothing: the next one may be open. */
  function end(requestId: string, why: string, error?: string): void {
    if (get().aiRequestId !== requestId) return
    showText()
    actions.cancelAll(why, { send: false }) // the application answers for the cards of a chat that ends
    set(({ aiChat }) => ({
      aiPending: false,
      aiRequestId: null,
      aiChat: aiChat.map((turn) =>
        turn.streaming ? { ...turn, streaming: false, ...(error && { error }) } : turn,
      ),
    }))
    showHeldProposals()
  }

  /**
   * Adds the text that has arrived to the answer. This happens in portions, since all listeners in the window
   * run at every change of the store.
   */
  function showText(): void {
    clearTimeout(showing)
    showing = undefined
    const text = unshownText
    unshownText = ''
    if (!text) return
    set(({ aiChat }) => {
      const answer = streamingTurn(aiChat)
      if (!answer) return {}
      const content = answer.content + text
      const longer = { ...answer, content, parts: appendTurnText(answer.parts, text) }
      return { aiChat: aiChat.map((turn) => (turn === answer ? longer : turn)) }
    })
  }

  function canShowProposal(): boolean {
    return !get().aiPending && get().connectionState === 'connected'
  }

  function showHeldProposals(): void {
    while (held.size > 0 && canShowProposal()) {
      const [requestId, events] = held.entries().next().value!
      held.delete(requestId)
      useUpdateToasts.getState().dismiss(requestId)
      // Applies all events of the proposal at once: if its client gave up long ago, the card must not look open.
      events.forEach(apply)
    }
  }

  function showProposal(requestId: string, origin: ProposalOrigin, wish: string): void {
    // The card appears in the chat of the open connection, also when its note is about another one.
    const connectionId = get().activeConfig?.id ?? null
    const content = `${origin.client} wants to ${wish}`
    begin(requestId, connectionId, [{ content, external: origin }, { external: origin }])
    pointToProposal(store, requestId, content)
  }

  function apply(event: AiEvent): void {
    const { requestId } = event
    const waiting = held.get(requestId)
    if (waiting) {
      waiting.push(event)
      if (event.kind === 'done') useUpdateToasts.getState().dismiss(requestId)
      return
    }
    if (event.kind === 'external') {
      const { client, connectionId, proposes } = event
      const wish = proposes === 'change' ? 'change data' : 'add a note'
      if (canShowProposal()) {
        showProposal(requestId, { client, connectionId }, wish)
        return
      }
      held.set(requestId, [event])
      if (get().connectionState !== 'connected') {
        // Shows a toast, since there is no chat without a connection.
        const title = `${client} wants to ${wish}`
        const detail = 'You can review it once a connection is open.'
        const toast = { id: requestId, tone: 'warn', title, detail, actions: [] } as const
        useUpdateToasts.getState().push(toast)
      }
      return
    }
    if (event.kind === 'withdraw') {
      actions.withdraw(requestId, event.callId, event.reason)
      return
    }
    if (requestId !== get().aiRequestId) return
    switch (event.kind) {
      case 'delta':
        unshownText += event.text
        showing ??= setTimeout(showText, SHOW_TEXT_EVERY_MS)
        return
      case 'action':
        showText()
        void actions.propose(event, handRests)
        return
      case 'done':
        return end(requestId, 'The chat ended.')
      case 'error':
        return end(requestId, FAILED, event.message)
    }
  }

  store.subscribe((session, previous) => {
    const isSameConnection =
      session.connectionGen === previous.connectionGen &&
      session.connectionState === previous.connectionState &&
      session.activeConfig?.id === previous.activeConfig?.id
    if (isSameConnection) return
    actions.cancelAll('The connection changed.')
    showHeldProposals()
  })

  return {
    aiChat: [],
    aiPending: false,
    aiRequestId: null,
    aiChatConnectionId: null,
    aiActions: new Map(),

    async aiAsk(prompt, { images: attached = [], withSchema = true } = {}) {
      const content = prompt.trim()
      const images = attached.slice(0, AI_MAX_IMAGES_PER_MESSAGE)
      const before = get()
      if ((!content && images.length === 0) || before.aiPending) return false
      handRests = watchHand()
      const requestId = freshId()
      const connectionId = before.activeConfig?.id ?? null
      begin(requestId, connectionId, [{ content, ...(images.length > 0 && { images }) }, {}])
      get().setRightPanelMode('ai')
      const asked = get().aiChat.slice(0, -1)
      const messages = capHistoryImages(messagesOf(asked, get().aiActions))
      try {
        const known = knownOf(before)
        const said = messages.slice(-LATEST_MESSAGES).map((message) => contentText(message.content))
        const texts = [content, known.context ?? '', ...said.toReversed()]
        const schema = withSchema && known.agent ? await schemaForChat(get, texts) : null
        if (get().aiRequestId !== requestId) return true // stopped meanwhile
        if ((get().activeConfig?.id ?? null) !== connectionId) throw new Error(CONNECTION_CHANGED)
        // By now the columns are loaded, which tell the passwords in the text of the tab.
        const sent = knownOf({ ...before, schema: get().schema })
        const { accepted } = await ipc.ai.chat({ requestId, messages, schema, ...sent })
        if (!accepted) end(requestId, FAILED, 'request rejected') // does nothing if an error event came first
        return accepted
      } catch (error) {
        end(requestId, FAILED, errorText(error))
        return false
      }
    },

    async aiCancel() {
      const requestId = get().aiRequestId
      if (requestId === null) return
      actions.cancelAll(STOPPED, { send: false })
      try {
        await ipc.ai.cancel(requestId)
      } finally {
        end(requestId, STOPPED) // with a card that was still on its way
      }
    },

    aiClear() {
      get()
        .aiCancel()
        .catch((error) => console.error('[ketrel] ai.cancel failed', error))
      actions.cancelAll('The conversation was cleared.', { send: false })
      set({ aiChat: [], aiActions: new Map() })
    },

    aiApplyEvent: apply,
    aiApproveAction: actions.approve,
    aiRejectAction: actions.reject,
    aiUndoAction: actions.undo,
    aiEditMemoryAction: actions.editMemory,
  }
}

const CONNECTION_CHANGED = 'The connection changed before the question was sent. Ask it again.'
const LATEST_MESSAGES = 5 // in which to look for the tables that the chat is about

/** Collects what the model may learn of the connection, but for its schema. The application removes what is not to be shared. */
function knownOf(
  session: Session,
): Pick<AiChatRequest, 'engine' | 'engineContext' | 'model' | 'agent' | 'context'> {
  const { activeConfig, settings } = session
  const engine = activeConfig?.engine ?? 'postgres'
  const overview = engineContext(session)
  const model = settings.openrouterModel
  const common = { engine, ...(overview && { engineContext: overview }), ...(model && { model }) }
  if (!isSqlEngine(engine)) return common
  const rowData = isAiRowDataAllowed(activeConfig?.id, settings.connectionAiRowData)
  const context = tabContext(session, { rowData })
  return { ...common, agent: true, ...(context && { context }) }
}
