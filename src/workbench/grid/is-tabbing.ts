// Does the focus move because the user has just pressed Tab? Whatever else moves it, such as a dialog that closes,
// chooses nothing for the user and finishes nothing.

let isPressed = false

window.addEventListener(
  'keydown',
  ({ key }) => {
    isPressed = key === 'Tab'
    setTimeout(() => (isPressed = false)) // the browser moves the focus before that
  },
  true,
)

export function isTabbing(): boolean {
  return isPressed
}
