/*
 * Draws answers into a page and checks what a reader would see, click, select or copy. `draw`
 * gives the place and `again`, which puts a newer text into the same place, as happens while an
 * answer grows. Tests that measure lines and directions put the styles on first, because the
 * positions depend on them.
 */
import { expect, test } from 'vitest'
import { draw, soon, wear } from '../test-page.tsx'
import { Guard } from '../timeline/guard.tsx'
import { styles } from '../timeline/timeline.tsx'
import { Markdown } from './markdown.tsx'

test('markup, scripts and pictures of a model never become part of the page', () => {
  const { place } = draw(
    <Markdown
      text={`<img src=x onerror="window.hacked = true"> a <b>b</b> &lt;i&gt; &amp;amp;

<script>window.hacked = true</script>

[run](javascript:alert(1)) [file](/etc/passwd) [data](data:text/html,x) [ok](https://example.com/a?b=1&c=2)

![secret](https://example.com/p.png?text=secret)`}
    />,
  )
  expect(place.querySelectorAll('img, script, b, i')).toHaveLength(0)
  // References are decoded once: `&lt;i&gt;` reads as <i> but makes no element, and `&amp;amp;`
  // stops at `&amp;`.
  expect(place.textContent).toContain('<img src=x onerror="window.hacked = true"> a <b>b</b> <i> &amp;')
  // The script, file and data addresses leave no link behind. The picture becomes a link, so
  // drawing it loads nothing.
  expect([...place.querySelectorAll('a')].map((link) => [link.textContent, link.href, link.target])).toEqual([
    ['ok', 'https://example.com/a?b=1&c=2', '_blank'],
    ['secret', 'https://example.com/p.png?text=secret', '_blank'],
  ])
})

// The second value is the whole text with the real site in brackets, or undefined where none may
// be added. "Docs 1.2" and "10:30" are no sites, and "step:1" has one digit where a port needs
// two.
test.each([
  ['[https://bank.com/login](https://evil.com/)', 'https://bank.com/login (evil.com)'],
  ['[**bank**.com](https://evil.com/)', 'bank.com (evil.com)'],
  ['[ba\u200bnk.com](https://evil.com/)', 'ba\\u200bnk.com (evil.com)'],
  ['[bank。com](https://evil.com/)', 'bank。com (evil.com)'],
  ['[me@bank.com](mailto:you@evil.com)', 'me@bank.com (you@evil.com)'],
  ['https://bank.com@evil.com/', 'https://bank.com@evil.com/ (evil.com)'],
  ['https://b\u0430nk.com/', 'https://xn--bnk-6cd.com/ (xn--bnk-6cd.com)'],
  ['![bank.com](https://evil.com/a.png)', 'bank.com (evil.com)'],
  ['[localhost:3000](https://evil.com/)', 'localhost:3000 (evil.com)'],
  ['[open localhost](https://evil.com/)', 'open localhost (evil.com)'],
  ['[printer:631/jobs](https://evil.com/)', 'printer:631/jobs (evil.com)'],
  ['[银行.cn](https://evil.com/)', '银行.cn (evil.com)'],
  ['[www.bank.com](https://bank.com/a) https://bank.com/good.com [Docs 1.2](https://bank.com/)', undefined],
  ['[localhost:3000](http://localhost:3000/) [at 10:30, step:1](https://bank.com/) https://银行.cn/', undefined],
])('the real site stands beside a text that names another: %s', (text, shown) => {
  const { textContent } = draw(<Markdown text={text} />).place
  // No text of the undefined cases has a bracket of its own, so one here could come only from an
  // added site.
  if (shown) expect(textContent).toBe(shown)
  else expect(textContent).not.toContain('(')
})

test('emphasis beside Chinese text, and nowhere else than asked', () => {
  // The last two must keep their asterisks: one has spaces inside them, the other has no Chinese
  // beside it.
  const cases = [
    ['**重点：**不要覆盖', '<strong>重点：</strong>不要覆盖'],
    ['请看**“引用”**部分', '请看<strong>“引用”</strong>部分'],
    ['~~删除线：~~文字', '<del>删除线：</del>文字'],
    ['*注意：*请看', '<em>注意：</em>请看'],
    ['2 ** 3 ** 4', '2 ** 3 ** 4'],
    ['a**"b"**c', 'a**"b"**c'],
  ]
  for (const [text, html] of cases)
    expect(draw(<Markdown text={text!} />).place.querySelector('p')!.innerHTML).toBe(html)
})

test('the lines of an address and of a letter stay lines', () => {
  const { place } = draw(
    <Markdown text={'Rossi SRL<br>\nVia **Roma** 1\n\n此致\n**敬礼**\n王小明\n\n- Pago:\n  30 días'} />,
  )
  // A written <br> with a line end behind it gives one break, not two.
  expect([...place.querySelectorAll('p, li')].map(({ innerHTML }) => innerHTML)).toEqual([
    'Rossi SRL<br>Via <strong>Roma</strong> 1',
    '此致<br><strong>敬礼</strong><br>王小明',
    'Pago:<br>30 días',
  ])
})

test.each([
  ['https://www.example.com。欢迎访问！', 'https://www.example.com/'],
  ['请看（https://example.com/a?b=1）和', 'https://example.com/a?b=1'],
  ['访问 www.example.com即可', 'http://www.example.com/'],
  ['https://example.com欢迎', 'https://example.com/'],
  ['https://example.com/中国，', 'https://example.com/%E4%B8%AD%E5%9B%BD'],
  ['写信到 me@example.com，谢谢', 'mailto:me@example.com'],
])('an address ends where Chinese goes on: %s', (text, address) => {
  const { place } = draw(<Markdown text={text} />)
  // The property holds the address as the browser completes it, hence the encoded path and the
  // closing slash.
  expect([...place.querySelectorAll('a')].map(({ href }) => href)).toEqual([address])
  // What is cut from the link must follow it as plain text, with nothing lost or doubled.
  expect(place.textContent).toBe(text)
})

test('a growing answer leaves its finished blocks alone, and code gets its colours', async () => {
  // The colours come when they are first needed, which takes a while on a busy machine.
  await import('./highlight.ts')
  const { place, again } = draw(<Markdown text={'One\n\n```ts\nconst a'} />)
  const first = place.querySelector('p')!
  again(<Markdown text={'One\n\n```ts\nconst a = 1\n```\n\nTwo'} />)
  // The same element, not an equal one: a paragraph made anew would lose a reader's selection.
  expect(place.querySelector('p')).toBe(first)
  await soon(() => expect(place.querySelector('.hljs-keyword')?.textContent).toBe('const'))
  expect(place.querySelector('code')!.textContent).toBe('const a = 1')

  const later = draw(<Markdown text={'- see [there]\n\nMore'} />)
  // The address arrives last but belongs to a word in the first block, so here the finished block
  // has to change.
  later.again(<Markdown text={'- see [there]\n\nMore\n\n[there]: https://example.com/'} />)
  expect(later.place.querySelector('li a')!.getAttribute('href')).toBe('https://example.com/')
})

test('in a table a number stays with its unit', () => {
  const { place } = draw(<Markdown text={'| a | b |\n|---|---|\n| 12 kg, 3 m², 5 pieces | 100 USD |'} />)
  // "5 pieces" keeps its ordinary space, as a word is no unit and may wrap.
  expect([...place.querySelectorAll('td')].map(({ textContent }) => textContent)).toEqual([
    '12\u00a0kg, 3\u00a0m², 5 pieces',
    '100\u00a0USD',
  ])
})

test.each(['墨西哥', 'メキシコ', '멕시코'])(
  'in a table the name %s stays on its line beside a long text',
  (country) => {
    wear(styles.markdown)
    // A thousand characters in the second column press the first one as narrow as the styles
    // allow.
    const { place } = draw(<Markdown text={`| a | b |\n|---|---|\n| ${country} | ${'很长的说明'.repeat(200)} |`} />)
    const name = document.createRange()
    name.selectNodeContents(place.querySelector('td')!)
    // A range has one rectangle for each line that its text takes.
    expect(name.getClientRects()).toHaveLength(1)
  },
)

test('Arabic goes from right to left, also beside English', () => {
  wear(styles.markdown)
  const { place } = draw(<Markdown text={'Dear Ahmed!\n\nشكراً يا أحمد!\n\n- Tea\n\n1. شاي!'} />)
  // Tells whether the sign at `at` stands left of the first one. The exclamation mark has no
  // direction of its own, so behind Arabic it goes left only if the whole paragraph runs that way.
  const isLeft = (text: Node, at: number) => {
    const [first, sign] = [0, at].map((offset) => {
      const range = document.createRange()
      range.setStart(text, offset)
      range.setEnd(text, offset + 1)
      return range.getBoundingClientRect().left
    })
    return sign! < first!
  }
  const words = [...place.querySelectorAll('p, li')].map(({ firstChild }) => firstChild!)
  expect(words.map((text) => isLeft(text, text.textContent!.length - 1))).toEqual([false, true, false, true])
  expect([...place.querySelectorAll('ul, ol')].map((list) => getComputedStyle(list).direction)).toEqual(['ltr', 'rtl'])
})

test('task lists keep their boxes, and formulas their signs', () => {
  const { place } = draw(<Markdown text={'- [x] done\n- [ ] open\n\nThe sum $a\\,b$.'} />)
  expect([...place.querySelectorAll('input')].map(({ checked }) => checked)).toEqual([true, false])
  // Read as markdown, `\,` would be an escape and lose its backslash.
  expect(place.querySelector('.kvr-formula')!.textContent).toBe('a\\,b')
})

test('what can not be drawn is shown as it was written, and alone', () => {
  const deep = draw(<Markdown text={`Before\n\n${'> '.repeat(30_000)}deep\n\nAfter`} />).place
  expect(deep.textContent).toMatch(/^Before.*deep.*After$/s)
  // Nesting stops at a depth of 12, and the deeper signs stay text; the limit leaves some room
  // above that.
  expect(deep.querySelectorAll('blockquote').length).toBeLessThan(20)

  const Broken = () => {
    throw new Error('on purpose')
  }
  const { place, again } = draw(<Guard source="**as written**">{<Broken />}</Guard>)
  expect(place.textContent).toBe('**as written**')
  // A new source gives the guard another try, so one failure does not hide the block for good.
  again(<Guard source="**more**">fine</Guard>)
  expect(place.textContent).toBe('fine')
})

test('long code is drawn in parts, and copied as it is', async () => {
  await import('./highlight.ts')
  wear(styles.markdown)
  // The comment never closes, so its colour runs from the first line through all four parts (60,
  // 60, 60 and 20 lines) and must be opened again in each. The <b> shows whether code is escaped.
  const code = Array.from({ length: 200 }, (_, line) => `const a${line} = "<b>" /* in`).join('\n')
  const { place, again } = draw(<Markdown text={`\`\`\`ts\n${code}`} />)
  const first = () => place.querySelector('code > span')!
  await soon(() => expect(first().querySelector('.hljs-comment')).not.toBeNull())
  expect(place.querySelector('b')).toBeNull()
  const colours = first().firstChild
  again(<Markdown text={`\`\`\`ts\n${code}\nconst b = 1`} />)
  // The first part has the same markup as before, so its nodes must survive the new line at the
  // end.
  expect(first().firstChild).toBe(colours)
  getSelection()!.selectAllChildren(place.querySelector('code')!)
  // Lines must not gain or lose breaks where two parts meet.
  expect(getSelection()!.toString().trimEnd()).toBe(`${code}\nconst b = 1`)
})
