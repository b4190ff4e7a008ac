// A question with a few buttons. The safe answer has the focus, and Escape and the cross give it.
import type { MessageQuestion } from '../../shared/shell/questions'
import { button, element } from './element'
import type { Ground } from './ground'
import { icon } from './icon'

/**
 * Shows the question and returns a function that removes it. With `inside`, only the dialog that asks is
 * dimmed.
 */
export function askMessage(
  ground: Ground,
  question: MessageQuestion,
  answer: (button: number) => void,
  inside?: 'inside',
): () => void {
  const { title, text, kind, buttons, dismissButton, defaultButton, destructiveButton } = question
  const isError = kind === 'error'
  const close = () => {
    ground.lower(layer)
    layer.remove()
  }
  const choose = (chosen: number) => {
    close()
    answer(chosen)
  }
  const dismiss = () => choose(dismissButton)

  const look = (index: number) => {
    if (index === destructiveButton) return 'destructive'
    const leads = index === defaultButton && index !== dismissButton
    return leads || buttons.length === 1 ? 'primary' : ''
  }
  const drawn = drawingOrder(question).map((index) =>
    button(
      { class: `btn ${look(index)}`, autofocus: index === defaultButton },
      () => choose(index),
      buttons[index],
    ),
  )
  const layer = element(
    'dialog',
    {
      class: `layer ${inside ?? ''}`,
      role: 'alertdialog',
      'aria-label': title,
      'aria-description': text,
    },
    element(
      'section',
      { class: `dialog message ${isError ? 'error-message' : ''}` },
      buttons.length > 1 ? closeButton(dismiss) : undefined,
      element(
        'div',
        {},
        element('h2', {}, isError ? icon('circle-alert', 'big danger') : undefined, title),
        text ? element('p', {}, text) : undefined,
      ),
      element('footer', {}, ...drawn),
    ),
  )
  ground.floor.append(layer)
  ground.raise(layer, dismiss)
  return close
}

export function closeButton(press: () => void): HTMLButtonElement {
  return button({ class: 'btn ghost square close', 'aria-label': 'Close' }, press, icon('x'))
}

/** Returns the order of the buttons: first the one that dismisses, and last the main one. */
function drawingOrder({ buttons, dismissButton, defaultButton }: MessageQuestion): number[] {
  const rank = (index: number) => (index === dismissButton ? 0 : index === defaultButton ? 2 : 1)
  return buttons.map((_label, index) => index).sort((a, b) => rank(a) - rank(b) || a - b)
}
