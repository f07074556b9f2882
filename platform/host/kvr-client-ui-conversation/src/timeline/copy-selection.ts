import type { ClipboardEvent } from 'react'

/** What gives words their meaning; all else is the look of this window. */
const KEPT = new Set(['href', 'align', 'start', 'type', 'checked'])
/** These make a part of them what it is, such as some cells of a table. */
const MEANING = 'table, thead, tbody, tr, ul, ol, pre, code, span, a, strong, em, del, h1, h2, h3, h4, h5, h6'

/**
 * Gives other programs the selected words with their headings, lists and tables. By itself the browser adds this
 * window's colours and boxes: pale words on a dark ground, in a letter.
 */
export function copySelection(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  event.clipboardData.setData('text/html', markupOf(selection.getRangeAt(0)))
  event.clipboardData.setData('text/plain', selection.toString())
  event.preventDefault()
}

/** The same of all that the agent said in a turn, without its steps. */
export function answerMarkup(turn: Element): string {
  const range = document.createRange()
  range.selectNodeContents(turn)
  drawAll(turn, range)
  const answers = [...turn.querySelectorAll('.kvr-turn-part > .kvr-markdown')].map((answer) => {
    range.selectNodeContents(answer)
    return markupOf(range)
  })
  return answers.join('')
}

function markupOf(range: Range): string {
  const { commonAncestorContainer: common } = range
  const place = common instanceof Element ? common : common.parentElement!
  drawAll(place, range)
  const words = range.cloneContents()
  const shown = [...place.querySelectorAll('*')].filter((element) => range.intersectsNode(element))
  for (const [index, element] of [...words.querySelectorAll('*')].entries()) makePlain(element, shown[index]!)

  const whole = document.createElement('div')
  whole.append(words)
  for (let around = place; around.matches(MEANING); around = around.parentElement!) {
    const copy = around.cloneNode() as Element
    makePlain(copy, around)
    copy.append(...whole.childNodes)
    whole.append(copy)
  }
  return whole.innerHTML
}

/** What is far away has only its text, all in one line. */
function drawAll(place: Element, range: Range): void {
  const far = [...place.querySelectorAll('[hidden=until-found]')].filter((element) => range.intersectsNode(element))
  for (const element of far) element.dispatchEvent(new Event('beforematch'))
  // Parts of it may be far away too.
  if (far.some((element) => !element.hasAttribute('hidden'))) drawAll(place, range)
}

function makePlain(copy: Element, shown: Element): void {
  const { userSelect, whiteSpace } = getComputedStyle(shown)
  // Only this window can load its images, and nobody has seen what is folded.
  if (userSelect === 'none' || copy.matches('button, svg, img, details:not([open])')) copy.remove()
  // Elsewhere a mark is yellow.
  else if (copy.matches('details, mark')) copy.replaceWith(...copy.childNodes)
  else {
    for (const { name } of [...copy.attributes]) if (!KEPT.has(name)) copy.removeAttribute(name)
    if (whiteSpace.startsWith('pre') && !copy.closest('pre')) copy.setAttribute('style', 'white-space: pre-wrap')
  }
}
