// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { endDoubleClicksWhereTheyBegan } from './doubleClicks.ts'

// The listeners and the presses they remember last through the whole test. Each scenario can still
// start afresh, because a click with `detail` 1 is never held back and resets `spared`.
it('the second half of a double click is for the button that the first one has pressed', () => {
  endDoubleClicksWhereTheyBegan()
  const heard = vi.fn()
  const press = (button: Element) => button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  // `detail` is the browser's count of clicks in a row. The handler sits on the button itself, so
  // a click stopped in the window's capture phase never reaches `heard`.
  function click(button: HTMLElement, detail: number): void {
    button.onclick = heard
    press(button)
    button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  }
  function clickTwice(then: (first: Element) => void): number {
    document.body.innerHTML = '<button>Send</button>'
    heard.mockClear()
    for (const detail of [1, 2]) {
      const button = document.querySelector('button')!
      click(button, detail)
      then(button)
    }
    // 2 means that both clicks arrived, 1 that the second was swallowed.
    return heard.mock.calls.length
  }
  expect(clickTwice(button => button.textContent = 'Sent')).toBe(2)
  expect(clickTwice(button => button.outerHTML = '<button>Stop</button>')).toBe(1)
  expect(clickTwice(button => button.outerHTML = '<button>Send</button>'), 'the next arrow of its kind').toBe(2)
  expect(clickTwice(button => button.insertAdjacentHTML('afterend', '<div role="menu"></div>'))).toBe(1)

  document.body.innerHTML = '<button>Stop</button>'
  click(document.querySelector('button')!, 1)
  heard.mockClear()
  document.body.innerHTML = '<button>Order</button>';
  // Click 2 meets another button with another look, so "Order" becomes the spared one. At click 3
  // the last two presses are both on "Order", and only `spared` still holds it back.
  [2, 3].forEach(detail => click(document.querySelector('button')!, detail))
  expect(heard, 'a third click').not.toHaveBeenCalled()

  document.body.innerHTML = '<button>Stop</button>';
  [1, 2].forEach(detail => click(document.querySelector('button')!, detail))
  heard.mockClear()
  document.body.innerHTML = '<button>Order</button>'
  click(document.querySelector('button')!, 3)
  expect(heard, 'a third click after the second was heard').not.toHaveBeenCalled()

  document.body.innerHTML = '<button>Save</button><button>Run</button>'
  const [save, run] = document.querySelectorAll('button')
  click(save!, 1)
  heard.mockClear()
  // This press without a click moves "Save" out of the two remembered presses. The next one
  // compares "Run" with "Run", so `detail` 2 does no harm.
  press(run!)
  click(run!, 2)
  expect(heard, 'a button that sent no click as it was not ready yet').toHaveBeenCalledOnce()
})
