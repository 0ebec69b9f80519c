import { expect, it } from 'vitest'
import { decodeText } from './readPlainText.ts'

// Tables as spreadsheets save them on systems of these languages.
it.each([
  ['a Japanese table', 'lryRTyyL4Ip6LJP6lXQKk2OShpG+mFksMTIwMCwyMDI2LTAxLTAzCo2yk6GJ1I5xLDM0MDAsMjAyNi0wMS0wNAo=', '名前,金額,日付\n田中太郎,1200,2026-01-03\n佐藤花子,3400,2026-01-04\n'],
  ['a short Japanese table', 'lryRTyyL4Ip6CpNjkoaRvphZLDEyMDAK', '名前,金額\n田中太郎,1200\n'],
  ['a short Japanese table with readings', 'lryRTyzM2LbexQqTY5KGLMDFtgo=', '名前,ﾌﾘｶﾞﾅ\n田中,ﾀﾅｶ\n'],
  ['a Chinese table', '0NXD+yy98LbuLMjVxtoKzfXQocP3LDEyMDAsMjAyNi0wMS0wMwrA7sDXLDM0MDAsMjAyNi0wMS0wNAo=', '姓名,金额,日期\n王小明,1200,2026-01-03\n李雷,3400,2026-01-04\n'],
  ['a Korean table', 'wMy4pyyx3b7XLLOvwqUKsejDtrz2LDEyMDAsMjAyNi0wMS0wMwrAzL+1yPEsMzQwMCwyMDI2LTAxLTA0Cg==', '이름,금액,날짜\n김철수,1200,2026-01-03\n이영희,3400,2026-01-04\n'],
  ['a Russian table', 'yOz/LNHz7OzgLMTg8uAKyOLg7e7iIM+48vAsMTIwMCwyMDI2LTAxLTAzCtHo5O7w7uLgIMDt7eAsMzQwMCwyMDI2LTAxLTA0Cg==', 'Имя,Сумма,Дата\nИванов Пётр,1200,2026-01-03\nСидорова Анна,3400,2026-01-04\n'],
  ['a German table', 'TmFtZTtTdHJh32U7T3J0Ck38bGxlcjtIYXVwdHN0cmHfZSAzO0v2bG4K', 'Name;Straße;Ort\nMüller;Hauptstraße 3;Köln\n'],
  ['a short Japanese table with signs', 'ie+O0CyLQ4m3CoeKk2OShiwyNYGOCpHljeOBqJOMi54sMzCBjgo=', '会社,気温\n㈱田中,25℃\n大阪→東京,30℃\n'],
  ['a short Russian table', 'yOz/O8Pu8O7kCsDt7eA7zO7x6uLgCg==', 'Имя;Город\nАнна;Москва\n'],
  ['a Polish table', 'SW1p6jtNaWVqc2Nvd2+c5gqjdWthc3ogV2+fbmlhazuj82SfCk1hs2dvcnphdGE7R2Rh8XNrCg==', 'Imię;Miejscowość\nŁukasz Woźniak;Łódź\nMałgorzata;Gdańsk\n'],
  ['a text of today with a damaged letter', 'R3LDtsOfZTtNYcOfO8OWbDtGw7zDn2U7QsOkdW1lO0jDtmhlO1TDvHI7U8O8w587S8Okc2U7w5xidW5nO8OEcmdlcjtNw7xsbAr/Cg==', 'Größe;Maß;Öl;Füße;Bäume;Höhe;Tür;Süß;Käse;Übung;Ärger;Müll\n�\n'],
  ['a table with two bytes for each letter and no mark', 'UABpAGUAcgA7ADkAIABVAGgAcgA7AGcAcgD2AN8AZQByAAoA', 'Pier;9 Uhr;größer\n'],
  ['an old Japanese mail', 'GyRCOUEkT0tMGyhCCg==', '港は北\n'],
  ['a French price', 'R2Fy529uOzMggAo=', 'Garçon;3 €\n'],
  ['a list written under DOS', 'RGllIEaEaHJlIGaEaHJ0IHSEZ2xpY2gsIGF14WVyIGaBciBHhHN0ZS4K', 'Die Fähre fährt täglich, außer für Gäste.\n'],
  ['typographic quotes, one without a blank', 'SXSScyBmaW5lLCCTZG9uknQgd29ycnmUYW5kIGdvLgo=', 'It’s fine, “don’t worry”and go.\n'],
  ['a table with four bytes for each letter', '//4AAEcAAAByAAAA9gAAAN8AAABlAAAAOwAAACAAAAAA9gEACgAAAA==', 'Größe; 😀\n'],
  ['a table with four bytes for each letter and no mark', 'AAAAUAAAAGwAAABhAAAAaQAAAG4AAAAgAAAAYQAAAG4AAABkAAAAIAAAAGcAAAByAAAA9gAAAN8AAABlAAAAcgAAAAo=', 'Plain and größer\n'],
  ['a log that was emptied while a program wrote to it', 'AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAMTI6MDQgR3LDvG4K', '12:04 Grün\n'],
  ['an Arabic text', 'zOPt2iDH4eTH0yDt5uHP5uQgw83Rx9HH', 'جميع الناس يولدون أحرارا'],
  ['a Hebrew text', '6+wg4fDpIOTg4+0g8OXs4+Ug4fDpIOfl+Onv', 'כל בני האדם נולדו בני חורין'],
  ['a Thai text', 'wbnYycLst9Hpp8vF0sLgodS0wdLB1c3UysPQ', 'มนุษย์ทั้งหลายเกิดมามีอิสระ'],
  ['a Russian text of DOS', 'guGlIKvupKgg4K6mpKDu4uHvIOGirqGupK3rrKg=', 'Все люди рождаются свободными'],
  ['a Lithuanian text', 'VmlzaSD+bW9u63MgZ2ltc3RhIGxhaXN2aSBpciBseWf7cyBzYXZvIG9ydW11', 'Visi žmonės gimsta laisvi ir lygūs savo orumu'],
  ['a Croatian text', 'QnVkdeZpIGRhIHN1IHByaXpuYXZhbmplIHVyb/Blbm9nIGRvc3RvamFuc3R2YSBpIGplZG5ha2loIHByYXZhIHRlbWVsaiBzbG9ib2Rl', 'Budući da su priznavanje urođenog dostojanstva i jednakih prava temelj slobode'],
  ['a Polish text', 'VXpuYW5pZSBwcnp5cm9kem9uZWogZ29kbm+2Y2kgamVzdCBwb2RzdGF3sSB3b2xub7ZjaSwgc3ByYXdpZWRsaXdvtmNpIGkgcG9rb2p1', 'Uznanie przyrodzonej godności jest podstawą wolności, sprawiedliwości i pokoju'],
  ['an Italian line', 'cGVyY2jpIGxhIGNpdHTgIOggcGn5', 'perché la città è più'],
  ['a measurement', 'MjAgsEMsILE1ICU=', '20 °C, ±5 %'],
  ['a word whose last letter is its only other one', 'Y2Fm6Q==', 'café'],
  ['a Russian heading in capitals', 'wtHFzsHZwN8gxMXKy8DQwNbI3yDP0MDCINfFy87CxcrA', 'ВСЕОБЩАЯ ДЕКЛАРАЦИЯ ПРАВ ЧЕЛОВЕКА'],
  ['a Greek heading in capitals', 'z8nKz9XMxc3JyscgxMnBysfR1c7HIMPJwSDUwSDBzcjR2dDJzcEgxMnKwcnZzMHUwQ==', 'ΟΙΚΟΥΜΕΝΙΚΗ ΔΙΑΚΗΡΥΞΗ ΓΙΑ ΤΑ ΑΝΘΡΩΠΙΝΑ ΔΙΚΑΙΩΜΑΤΑ'],
  ['a Russian note in a program', 'Ly8g7/Du4uXw6uAg4uLl5Ljt7fv1IOTg7e379QppZiAoIWlucHV0LmlzVmFsaWQoKSkgcmV0dXJuIGZhbHNlOw==', '// проверка введённых данных\nif (!input.isValid()) return false;'],
  ['a Chinese note in a program', 'Ly8gvOyy6crkyOu1xMr9vt3Kx7fx1f3ItwppZiAoIWlucHV0LmlzVmFsaWQoKSkgcmV0dXJuIGZhbHNlOw==', '// 检查输入的数据是否正确\nif (!input.isValid()) return false;'],
  ['a French letter of DOS', 'TCeCdIIgZXN0IGFycml2giBshSBvlyBsJ29uIGEgZIJqhSBnb5Z0giBsZSBng3RlYXUu', 'L\'été est arrivé là où l\'on a déjà goûté le gâteau.'],
  ['an Italian line of DOS', 'Tm9uIIogZmluaXRhIHBlcmNogiBsYSBjaXR0hSCKIHBplyBiZWxsYS4=', 'Non è finita perché la città è più bella.'],
  ['a Danish line of DOS', 'QWxsZSBtZW5uZXNrZXIgZXIgZptkdCBmcmllIG9nIGxpZ2UgaSB2kXJkaWdoZWQu', 'Alle mennesker er født frie og lige i værdighed.'],
  ['a German table of a Mac', 'TmFtZTtTdHJhp2U7T3J0Ck2fbGxlcjtIYXVwdHN0cmGnZSAzO0uabG4KSppyZyBCimNrZXI7U59kd2VnIDE7TJ9iZWNrCg==', 'Name;Straße;Ort\nMüller;Hauptstraße 3;Köln\nJörg Bäcker;Südweg 1;Lübeck\n'],
  ['an Irish name, which no Mac has written', 'QnVucmVhY2h0IG5hIGjJaXJlYW5u', 'Bunreacht na hÉireann'],
  ['a Russian table of a Mac', 'iOzfO4Pu8O7kO5Pr6PbgCoDt7eAgiOLg7e7i4DuM7vHq4uA7keDk7uLg3yDz6+j24AqP3vLwIJHo5O7w7uI7iuDn4O38O43u4uDfIPPr6PbgCozg8OjfII/l8vDu4uA7keDs4PDgO4vl8e3g3yDz6+j24Ao=', 'Имя;Город;Улица\nАнна Иванова;Москва;Садовая улица\nПётр Сидоров;Казань;Новая улица\nМария Петрова;Самара;Лесная улица\n'],
  ['a short Chinese list of goods', 'u/W6xTvGt8P7CjE7wt3LvwoxO8Ldy78K', '货号;品名\n1;螺丝\n1;螺丝\n'],
  ['an English list with some Chinese words', 'T3JkZXIsSXRlbSxTaXplClBPILaptaW6xSxCb2x0LE04ocEzNQpQTyAyMjE0LFdhc2hlcixNOApQTyAyMjE1LEhleCBudXQsTTgK', 'Order,Item,Size\nPO 订单号,Bolt,M8×35\nPO 2214,Washer,M8\nPO 2215,Hex nut,M8\n'],
  ['an English list with a Chinese sign', 'SXRlbTtTaXplCkJvbHQ7TTihwTM1CkhleCBudXQ7TTgK', 'Item;Size\nBolt;M8×35\nHex nut;M8\n'],
  ['sizes in inches', 'U2l6ZTtRdHkKMr3XNDs1CjG91zM7Ngo=', 'Size;Qty\n2½×4;5\n1½×3;6\n'],
  ['a short Turkish list of goods', '3HL8bjtGaXlhdArd8G5lOzUK3fBuZTs1Ct3wbmU7NQrd8G5lOzUK3fBuZTs1Cg==', 'Ürün;Fiyat\nİğne;5\nİğne;5\nİğne;5\nİğne;5\nİğne;5\n'],
  ['a Japanese list of a bank', '1M+73rcgud283iwxMjAwCrLEsyDKxbosMzQwMAq9vd63ILLB27MsNTYwCrbEsyDVs7zeLDc4CtzAxc3eILmyLDkwCg==', 'ﾔﾏｻﾞｷ ｹﾝｼﾞ,1200\nｲﾄｳ ﾊﾅｺ,3400\nｽｽﾞｷ ｲﾁﾛｳ,560\nｶﾄｳ ﾕｳｼﾞ,78\nﾜﾀﾅﾍﾞ ｹｲ,90\n'],
  ['a price of a program that writes ISO', 'Q2Fm6TszIKQK', 'Café;3 €\n'],
  ['German paragraphs', 'TmFjaCCnpyA0MzMsIDQzNCBCR0I7IHZnbC4gp6cgMTQ1IGZmLg==', 'Nach §§ 433, 434 BGB; vgl. §§ 145 ff.'],
  ['a page that names its encoding', 'PG1ldGEgY2hhcnNldD0iaXNvLTg4NTktNyI+PHA+0NHPz8nMyc88L3A+', '<meta charset="iso-8859-7"><p>ΠΡΟΟΙΜΙΟ</p>'],
  ['a page that claims to be of today', 'PG1ldGEgY2hhcnNldD0idXRmLTgiPjxwPkdy9t9lPC9wPg==', '<meta charset="utf-8"><p>Größe</p>'],
])('reads %s in its encoding', async (_, bytes, text) => {
  expect(await decodeText(Uint8Array.fromBase64(bytes))).toBe(text)
})

it('knows the encoding of a long list by its first letters that are not plain', async () => {
  const plain = 'A line of plain letters\n'.repeat(5000)
  expect((await decodeText(Buffer.concat([Buffer.from(plain), Uint8Array.fromBase64('yOz/O8Pu8O7kCsDt7eA7zO7x6uLgCg==')]))).slice(plain.length)).toBe('Имя;Город\nАнна;Москва\n')
  expect((await decodeText(Buffer.from(`${plain}Grüße an Jörg, schöne Töne für Käthe und Günther \xFF`, 'utf8'))).slice(plain.length)).toMatch(/^Grüße an Jörg/)
})

it('knows the encoding of a heading by its words, however many numbers stand below', async () => {
  const numbers = '12;20.14;0.010\n'.repeat(500)
  expect(await decodeText(Buffer.concat([Uint8Array.fromBase64('wvDl7P870uXs7+Xw4PLz8OAK'), Buffer.from(numbers)]))).toBe(`Время;Температура\n${numbers}`)
  const program = `${'const sum = count(1)\n'.repeat(500)}const umlauts = /[äöüß]/g\n`
  expect(await decodeText(Buffer.from(program, 'latin1'))).toBe(program)
})

it('takes no raw picture for a text because it begins with black', async () => {
  const picture = Uint8Array.from({ length: 5000 }, (_, place) => place < 640 ? 0 : 10 + place % 200)
  await expect(decodeText(picture)).rejects.toThrow('unknownFormat')
})

const way = (points: number) => `<gpx><rte><rtept/></rte><trkseg>${Array.from({ length: points }, (_, point) => `<trkpt lat="${point}"><ele>7</ele></trkpt>`).join('\n')}</trkseg></gpx>`
const chart = `<svg>${'<path/>'.repeat(2000)}</svg>`
const notebook = (drawing: string) => JSON.stringify({ cells: [{ outputs: [{ data: { 'text/html': '<table>', 'image/svg+xml': drawing } }] }], nbformat: 4 }, null, 1)

it.each([
  ['contacts with coded names, photos and cut letters', Buffer.concat([
    Buffer.from('BEGIN:VCARD\r\nN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=4E=C3=A4he=\r\n de Gaulle\r\nPHOTO;ENCODING=BASE64;JPEG:/9j/\r\n 4AAQ\r\nNOTE:Gr\xC3', 'latin1'),
    Buffer.from('\r\n \xBCn\r\nEND:VCARD', 'latin1'),
  ]), 'BEGIN:VCARD\nN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:Nähe de Gaulle\nPHOTO;ENCODING=BASE64;JPEG:…\nNOTE:Grün\nEND:VCARD'],
  ['a long way with some of its places', Buffer.from(way(1001)), /^\[Only one in 3 of the 1001 recorded points is here\.\]\n<gpx><rte><rtept\/><\/rte><trkseg><trkpt lat="0"><ele>7<\/ele><\/trkpt>\n<trkpt lat="3">/],
  ['a short way as it is written', Buffer.from(way(500)), way(500)],
  ['the transcript of a meeting', Buffer.from('WEBVTT\r\n\r\n0a1b2c3d-0000-4000-8000-0a1b2c3d4e5f/12-0\r\n00:12:04.100 --> 00:12:06.200\r\n<v Ann Lee>Let\'s\r\nbegin.</v>\r\n\r\n'), 'WEBVTT\r\n\r\n[00:12:04] Ann Lee: Let\'s\r\nbegin.\n'],
  ['a notebook without its charts', Buffer.from(notebook(chart)), notebook('…')],
  ['a log of a machine that lost its power', Buffer.from(`12:04 on\n${'\0'.repeat(20)}12:09 on\n`), '12:04 on\n12:09 on\n'],
])('reads %s', async (_, bytes, expected) => {
  const text = await decodeText(bytes)
  if (typeof expected === 'string')
    expect(text).toBe(expected)
  else
    expect(text).toMatch(expected)
})
