import { expect, it } from 'vitest'
import { decodeText } from './readPlainText.ts'

// As spreadsheets save them on systems of these languages.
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
])('reads %s in its encoding', (_, bytes, text) => {
  expect(decodeText(Uint8Array.fromBase64(bytes))).toBe(text)
})

it('knows the encoding of a long list by its first letters that are not plain', () => {
  const plain = 'A line of plain letters\n'.repeat(5000)
  expect(decodeText(Buffer.concat([Buffer.from(plain), Uint8Array.fromBase64('yOz/O8Pu8O7kCsDt7eA7zO7x6uLgCg==')])).slice(plain.length)).toBe('Имя;Город\nАнна;Москва\n')
  expect(decodeText(Buffer.from(`${plain}Grüße an Jörg, schöne Töne für Käthe und Günther \xFF`, 'utf8')).slice(plain.length)).toMatch(/^Grüße an Jörg/)
})
