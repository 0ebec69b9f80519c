/*
 * Checks the HTML that `renderMarkdown` makes of short pieces of markdown, with one row of a table
 * for each case. The name of a row goes into the title of its test, its markdown through `render`,
 * and its pattern is then looked for in the HTML that comes back. No row depends on another,
 * though the rows share one list of modules and with it one cached processor. Neither a store nor
 * a page is set up, since the way from markdown to HTML needs none.
 */
import { expect, it } from 'vitest'
import { renderMarkdown } from './renderMarkdown.ts'

/**
 * Three of these names also switch steps on the text before it is parsed: `collapse` lets
 * `separateAsides` run, `gfm` lets `keepPipesInCells` run and `math` lets
 * `normalizeMathDelimiters` run. Without them the rows about asides, "|" in cells and formulas in
 * brackets would test something else. The order matters to the cache, whose key is the joined
 * list, here `false,markdown,gfm,math,collapse,links`. As that key is the same for each row, the
 * processor is built once.
 */
const modules = ['markdown', 'gfm', 'math', 'collapse', 'links']
/**
 * Hands back the HTML alone and drops the list of broken diagrams. It leaves out `isPrompt`, which
 * then counts as false: the text goes through `keepSigns` and `keepFields` as an answer does, not
 * through `keepLines`, and `math` stays on without a command of TeX. It also leaves out
 * `isFromRight`, so the direction is worked out from the markdown of each row, which the Arabic
 * rows rely on.
 */
async function render(markdown: string): Promise<string> {
  // With `isDollarText` false, dollar signs may begin formulas, and `keepPipesInCells` is told to
  // mind them: `$|z|$` has to stay one cell while `$5 | $6` becomes two. The cast gets an object
  // without texts past the type. That is enough as long as no pattern asks for the words of a
  // label; the one that passes over a `summary` takes whatever text stands there. A new row about
  // labels would need real texts.
  return (await renderMarkdown({ markdown, modules, isDollarText: false, texts: {} as never, codeTheme: '', sources: [] })).html
}

it.each([
  ['a drawing whose shapes end themselves', '<svg viewBox="0 0 10 10"><path d="M0 0h5v5z" fill="red"/></svg>', /<svg[^>]*><path d="M0 0h5v5z" fill="red"><\/path><\/svg>/],
  ['a tag that ends itself in a sentence as a word', 'Write <b/> and go on', /Write &#x3C;b\/> and go on/],
  ['a note to which nothing points', 'See below.\n\n[^1]: WHO report *2023*, page 4', /<p[^>]*>\[\^1\]: WHO report <em>2023<\/em>, page 4<\/p>/],
  ['a note to which something points at the end', 'Claim[^1].\n\n[^1]: The note', /<sup>[\s\S]*<section[\s\S]*The note/],
  ['the answer right behind an aside', '<reflection>\nHm, *so*.\n</reflection>\n- a **b**\n- c', /<details[\s\S]*Hm[\s\S]*<\/details>\s*<ul[^>]*>\s*<li[^>]*>a <strong>b<\/strong>/],
  ['an aside within another as a part of it', '<thinking>\nSo\n<reflection>\nHm\n</reflection>\nYes\n</thinking>\n**Done**', /<details[^<]*<summary[^<]*<\/summary><div[^>]*>So\s+Hm\s+Yes\s*<\/div><\/details>\s*<p[^>]*><strong>Done/],
  ['a sentence in a table as a cell that may break', '| a | b |\n|---|---|\n| 11 months | As long as it takes them |', /<td>11 months<\/td>\s*<td class="long-cell">/],
  ['"|" in code and formulas as a part of its cell', '| a | b |\n|---|---|\n| `x | y` | $|z|$ |\n| `p` | $5 | $6 |', /<td><code[^>]*>x \| y<\/code><\/td>\s*<td>.*application\/x-tex">\\vert\{\}z\\vert\{\}<[\s\S]*<td>\$5<\/td>\s*<td>\$6<\/td>/],
  ['"|" in the code of a head, and in a quote', '> | `a || b` | c |\n> |---|---|\n> | `x | y` | z |', /<th><code[^>]*>a \|\| b<\/code><\/th>\s*<th>c<[\s\S]*<td><code[^>]*>x \| y<\/code><\/td>\s*<td>z</],
  ['a tag of thoughts in a sentence as a word', 'Look for the <think> tag. Then </think> ends it.', /<p[^>]*>Look for the &#x3C;think> tag\. Then &#x3C;\/think> ends it\.<\/p>/],
  ['a tag of thoughts in a heading and in bold as a word', '## The <think> tag\n\n**<think>** begins it', /The &#x3C;think> tag<[\s\S]*<strong>&#x3C;think><\/strong>/],
  ['headings below those of the page and the message', '# One\n\n###### Six', /<h1[^>]* aria-level="3"[^>]*>One<\/h1>\s*<h6[^>]* aria-level="6"/],
  ['the lines of an address, each with one end', 'Ann Lee\nPark Lane 5<br>\nLeeds', /^<p[^>]*>Ann Lee<br>\s*Park Lane 5<br>\s*Leeds<\/p>$/],
  ['how far lines are indented, but for slips', '(a + b)² = **x\n   = 4ab** `c\n  d` + 2a\n y  \n\tz\n\n- b\n   c', /= <strong>x<br>\s*\u{A0}{3}= 4ab<\/strong> <code[^>]*>c\s+d<\/code> \+ 2a<br>\s*y<br>\s*\u{A0}{4}z<[\s\S]*<li>b<br>\s*c</u],
  ['bold letters at an apostrophe, and the stars of formulas there', 'l\'**eau** it**\'s** l’~~e~~au A\'*B + C\'*D\n\n\'a\'*n + \'b\'*m\n\nint*\'s and char*\'s', />l'<strong>eau<\/strong> it<strong>'s<\/strong> l’<del>e<\/del>au A'\*B \+ C'\*D<[\s\S]*>'a'\*n \+ 'b'\*m<[\s\S]*>int\*'s and char\*'s</],
  ['a drawing below a line of text', 'So:\n<svg viewBox="0 0 10 10">\n<path d="M0 0h5v5z"/>\n</svg>\nDone', /So:<br>\s*<svg[^>]*>\s*<path[^>]*><\/path>\s*<\/svg><br>\s*Done/],
  ['underlined words', 'Die <u>neue</u> Frist', />Die <u>neue<\/u> Frist</],
  ['stars within words', 'Kolleg*innen und Kund*innen, 5*3*2, *so* a*b*', />Kolleg\*innen und Kund\*innen, 5\*3\*2, <em>so<\/em> a<em>b<\/em></],
  ['the stars of calculations and formulas of sheets', '(1 + 2)*3,5*4, 12 €*3*2, 5%*3*2\n\n(a+b)*(c+d)*(e+f)\n\n=A1*B1*-1\n\nx**2 + y**2 = z**2', />\(1 \+ 2\)\*3,5\*4, 12 €\*3\*2, 5%\*3\*2<[\s\S]*>\(a\+b\)\*\(c\+d\)\*\(e\+f\)<[\s\S]*>=A1\*B1\*-1<[\s\S]*>x\*\*2 \+ y\*\*2 = z\*\*2</],
  ['bold parts of words, and emphasis behind a bracket', 'Ver**kauf**en H**2**O 4**7**2 is**very big**so (a)*b* c 第**一、二**章。 *P*(*A*)*P*(*B*) *f*(x)*g*(y)', />Ver<strong>kauf<\/strong>en H<strong>2<\/strong>O 4<strong>7<\/strong>2 is<strong>very big<\/strong>so \(a\)<em>b<\/em> c 第<strong>一、二<\/strong>章。 <em>P<\/em>\(<em>A<\/em>\)<em>P<\/em>\(<em>B<\/em>\) <em>f<\/em>\(x\)<em>g<\/em>\(y\)</],
  ['prices in several currencies', 'It made $3.4m here, A$ 7m there.\n\n10 $/h, 20$ a day', />It made \$3\.4m here, A\$ 7m there\.<[\s\S]*>10 \$\/h, 20\$ a day</],
  ['signs before numbers as formulas', '$\\sim$5 nm, 3$\\sigma$ for all 3 $n$', /x-tex">\\sim<[\s\S]*>5 nm, 3<[\s\S]*x-tex">\\sigma<[\s\S]*> for all 3 <[\s\S]*x-tex">n</],
  ['a block of formulas without signs around it', 'So\n\\begin{align}\na &= b \\label{a}\\\\\nc &= d\n\\end{align}\nin `\\begin{align}`', /So<\/p>\s*<span class="katex-display">[\s\S]*<p[^>]*>in <code/],
  ['limits in a list, and quotes', '- > 30: obese\n- > ca. 5\n- > 5 words\n  > and more\n- > So it is', /<li>> 30: obese<\/li>\s*<li>> ca\. 5<\/li>\s*<li>\s*<blockquote>[\s\S]*<li>\s*<blockquote>/],
  ['French in an Arabic list in its own direction', '- مرحبًا!\n- Salut !\n- Python: لغة\n- 2 000\n- 2 – 1', /^<ul[^>]*>\s*<li>.*<\/li>\s*<li class="one-script">Salut !<\/li>\s*<li>.*<\/li>\s*<li class="one-script">2 000<\/li>\s*<li>2 – 1</],
  ['an Arabic sentence that begins with a name from the right', 'Siemens تدفع المبلغ\n\n"Siemens"\n\nSay السلام عليكم there', /^<p dir="rtl">Siemens .*<\/p>\s*<p dir="auto">"Siemens"<\/p>\s*<p dir="rtl">Say/],
  ['names of sheets, scripts and translators as they were written', `Open <g id="1">File</g>: \${done}/\${all}\n\n=SUM($A$1:$A$10;$D:$D)\n\n=$B2*$C2*$D2`, /Open &#x3C;g id="1">File&#x3C;\/g>: \$\{done\}\/\$\{all\}<[\s\S]*>=SUM\(\$A\$1:\$A\$10;\$D:\$D\)<[\s\S]*>=\$B2\*\$C2\*\$D2</],
  ['sums of money in formulas, and percents', 'Pay \\(\\$800\\) or \\(5 \\times $2 = $10\\): $120% = x$', /Pay <.*x-tex">\\\$800<.*x-tex">5 \\times \\\$2 = \\\$10<.*x-tex">120\\% = x</],
  ['a price before a formula', 'Pay $20. Then \\(a + b\\).', />Pay \$20\. Then <.*x-tex">a \+ b</],
  ['levels of prices, and formulas of their kind', '| $$ | $$$ |\n|---|---|\n\n- Roma ($$): good\n- Lido ($$$): better\n- Bari · $$ · https://a.example/b_c=d\n- Elba · $$\n\n$$x + 1 > 4$$', /<th>\$\$<\/th>\s*<th>\$\$\$<[\s\S]*<li>Roma \(\$\$\): good<\/li>\s*<li>Lido \(\$\$\$\): better<\/li>\s*<li>Bari · \$\$ · <a [^>]*>https:\/\/a\.example\/b_c=d<\/a><\/li>\s*<li>Elba · \$\$<[\s\S]*x-tex">x \+ 1 &gt; 4</],
  ['commands outside of code', 'PATH=$HOME/bin:$PATH mv "$file" "$new" [$X] or [$Y]\n\n$n-$dimensional, $\\text{"yes"}$', />PATH=\$HOME\/bin:\$PATH mv "\$file" "\$new" \[\$X\] or \[\$Y\]<[\s\S]*x-tex">n-<[\s\S]*x-tex">\\text\{&quot;yes&quot;\}</],
  ['what stands in brackets', 'Dear \\[Name\\], \\[ \\] yes \\[[a](https://a.example)\\] new\\[code || name\\]\n\n\\[a^2 = b\\] \\[c = d\\]', />Dear \[Name\], \[ \] yes \[<a [^>]*>a<\/a>\] new\[code \|\| name\]<[\s\S]*x-tex">a\^2 = b<[\s\S]*x-tex">c = d</],
  ['dates, and items that all have one number', '1. Februar 2027: a\n1. August 2027: b\n\n---\n\n6. August 2027\n\n---\n\n1. a\n1. b', /<li value="1">Februar 2027: a<\/li>\s*<li value="1">August[\s\S]*<p[^>]*>6\. August 2027<[\s\S]*<li>a<\/li>\s*<li>b</],
  ['dates that begin with the year', '2026. november 3-án\n\n- 2026. 12. 31.\n- b\n\n---\n\n2026. A\n2027. B', /^<p[^>]*>2026\. november 3-án<\/p>\s*<ul[^>]*>\s*<li>2026\. 12\. 31\.<\/li>[\s\S]*<ol start="2026"/],
  ['a number alone as text, and an empty item', '2018.\n\nSo it says.\n\n1. a\n2.', /^<p[^>]*>2018\.<\/p>\s*<p[^>]*>So it says\.<\/p>\s*<ol[^>]*>\s*<li>a<\/li>\s*<li><\/li>\s*<\/ol>$/],
  ['what follows an address without a blank', '(见https://a.example/b)。**注意：**用`HT`查[法典](https://c.example/d中)', /<a href="https:\/\/a\.example\/b"[^>]*>https:\/\/a\.example\/b<\/a>\)。<strong>注意：<\/strong>用<code[^>]*>HT<\/code>查<a href="https:\/\/c\.example\/d%E4%B8%AD"[^>]*>法典</],
  ['a signature, and a line across the page', 'Viele Grüße\nMia\n--\nDeskly\n\nThe end.\n---\n\nAPI\n---', /<p[^>]*>Viele Grüße<br>\s*Mia<br>\s*--<br>\s*Deskly<\/p>\s*<p[^>]*>The end\.<\/p>\s*<hr[^>]*>\s*<h2[^>]*>API</],
  ['blanks to fill in, and emphasis by underscores', 'Born __/__/____ in ______, (____)\n\n日期：____年__月__日 @_ann_lee_ _– Goethe_ __.gitignore__ _//TODO_', />Born __\/__\/____ in ______, \(____\)<[\s\S]*>日期：____年__月__日 @_ann_lee_ <em>– Goethe<\/em> <strong>\.gitignore<\/strong> <em>\/\/TODO<\/em></],
  ['a line to sign on', 'Yours\n____________\n(name)', /^<p[^>]*>Yours<br>\s*____________<br>\s*\(name\)<\/p>$/],
  ['sums, and a list', 'Fee: 9 €\n- 5 € paid\n= 4 €\n\n- one\n=> so', />Fee: 9 €<br>\s*- 5 € paid<br>\s*= 4 €<\/p>\s*<ul[^>]*>\s*<li>one<br>/],
  ['the address of a shared folder', 'Open \\\\server\\files\\2026, not a\\\\b', />Open \\\\server\\files\\2026, not a\\b</],
  ['a list of addresses for a mail', 'Ann Lee <ann@a.example>, or write to <info@a.example>', />Ann Lee &#x3C;<a [^>]*>ann@a\.example<\/a>>, or write to <a [^>]*>info@a\.example<\/a></],
  ['LaTeX without a fence', '\\cite{a} grows by 3\\,\\%, as ``one\'\' and ``two\'\' say of $x$ \\\\\n\n`\\cite{a}` by 5\\%\n\n`\'\'` in \\cite{a}', />\\cite\{a\} grows by 3\\,\\%, as ``one'' and ``two'' say of <.*x-tex">x<.* \\\\<\/p>\s*<p[^>]*><code[^>]*>\\cite\{a\}<\/code> by 5%<[\s\S]*<code[^>]*>''<\/code> in \\cite/],
  ['LaTeX in bold words, headings and cells', '# 5\\,\\%\n\n\\cite{a} by **3\\,\\%**\n\n| Old | New |\n|---|---|\n| 5\\% | 5\\,\\% \\| 6 |', />5\\,\\%<\/h1>[\s\S]*<strong>3\\,\\%<\/strong>[\s\S]*<td>5%<\/td>\s*<td>5\\,\\% \| 6<\/td>/],
  ['the address of a newsletter in LaTeX', '\\cite{a}: https://a.example/?to=*|EMAIL|* says', />\\cite\{a\}: <a [^>]*>https:\/\/a\.example\/\?to=\*\|EMAIL\|\*<\/a> says</],
  ['LaTeX that was typed in Forge', '\\cite{a}: \\`\\`one\'\' \\* 2\n\n\\cite{a}: 3\\,\\% of 3\\\\,km', />\\cite\{a\}: ``one'' \* 2<[\s\S]*>\\cite\{a\}: 3\\,\\% of 3\\,km</],
  ['the fields of newsletters', 'Hallo *|FNAME|*, *„*|FNAME|*, hallo“*, `*|FNAME|*`, **|ABC|**, $a*|BCD|*b$\n\n|*»a«*|TOTAL|*b*|\n|---|---|---|\n| *|IF:CITY|* |\n\nhttps://a.example/?to={{contact.EMAIL}} https://a.example/?to=*|EMAIL|*.', />Hallo \*\|FNAME\|\*, <em>„\*\|FNAME\|\*, hallo“<\/em>, <code[^>]*>\*\|FNAME\|\*<\/code>, <strong>\|ABC\|<\/strong>, <.*x-tex">a\*\|BCD\|\*b<[\s\S]*<th><em>»a«<\/em><\/th>\s*<th>TOTAL<\/th>\s*<th><em>b<\/em><\/th>[\s\S]*<td>\*\|IF:CITY\|\*<\/td>[\s\S]*<a href="https:\/\/a\.example\/\?to=\{\{contact\.EMAIL\}\}"[\s\S]*<a href="https:\/\/a\.example\/\?to=\*\|EMAIL\|\*".*\*<\/a>\.</],
  ['code about asides as it was written', '```html\n</think>\nend\n```', /&#x3C;\/think>\nend/],
])('shows %s', async (_, markdown, html) => {
  // A pattern may match anywhere, so it proves nothing about what stands before or behind it
  // unless it has `^` or `$`: the row on a line to sign on has both and fixes the whole HTML,
  // while the one on underlined words fixes one piece. No pattern has the flag `g`, so none
  // carries a position over from an earlier match. The rows are far shorter than 3000 signs and
  // make few elements, so none of them ends in the plain text that `renderMarkdown` gives for too
  // much.
  expect(await render(markdown)).toMatch(html)
})
