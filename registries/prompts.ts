/**
 * Holds ready-made prompt templates as plain data, along with the shape each entry must have.
 * Nothing is filled in here: the double-brace placeholders stay in the strings as ordinary
 * characters, and whoever imports the array has to resolve them before the text makes sense to a
 * model. The array is built once when the module loads and shared by its importers, so sorting or
 * pushing in place changes it for the others too; work on a copy. Entries have no id, and the type
 * does not enforce distinct titles, though those listed here are distinct.
 */
export interface RegistryPrompt {
  /** The prompt's title. */
  act: string
  /**
   * Template text with placeholders in four forms. A name with "!" carries no default; "name:text"
   * carries one; "name:select:a|b:default" lists choices; "name:number:min-max:default" gives a
   * range. So "sentences:number:2-12:6" runs from 2 to 12 and starts at 6. In the built-in entries
   * each select default repeats one of its options word for word, and each number default lies
   * within its range; keep it so, since the compiler sees only a string. Colons and bars separate
   * the parts, and no default or option here contains either. "clipboard" stands bare, with
   * neither mark nor default. The built-in texts are backtick literals, so line breaks count and
   * indenting a continuation line would put spaces into the prompt.
   */
  prompt: string
  /**
   * Free labels that cut across categories; the field may be absent, so guard before iterating.
   * Built-in entries write them in lower case and put the broad area first (writing, coding,
   * research, study, work or everyday), then something narrower. The array is grouped by that
   * first tag, not by category: "Write a Query" sits among the coding entries with the tags
   * coding, data and sql, although its category is Data. A narrower tag can join distant entries,
   * as "planning" does for an outline, a study plan and a task list. Reuse an existing spelling,
   * because a plain string type accepts a near-duplicate without complaint.
   */
  tags?: string[]
  /**
   * A single heading per entry, capitalised in the built-in ones, in contrast to the lower-case
   * tags. It is optional and an open string rather than a union, so code that groups by it needs a
   * place for entries without one, and a misspelt value compiles and forms a group of its own. It
   * need not agree with the first tag: "Sort My Tasks" and "Prepare a Meeting" both begin with the
   * tag work, yet one is filed under Planning and the other under Productivity.
   */
  category?: string
  /**
   * The icon name is a set prefix, a colon and the icon's name within that set, as in
   * "tabler:cut"; all built-in entries draw on the tabler set. The name is an unchecked string, so
   * a typo shows up only when the icon is looked up. Small differences matter:
   * "tabler:arrows-split-2" and "tabler:arrows-split" are two separate names, used by the
   * refactoring and the decision prompt. No built-in entry sets a color, so a renderer has to cope
   * with two gaps, the whole object missing and the object present without a color.
   */
  colorIcon?: { name: string, color?: string }
}

/** A first library: what people ask for again and again in writing, coding, research, study and at work. */
export const builtInPrompts: RegistryPrompt[] = [
  {
    act: 'Tighten a Text',
    category: 'Writing',
    tags: ['writing', 'editing'],
    colorIcon: { name: 'tabler:cut' },
    prompt: `Shorten the text below by about a third. Keep every fact, the order of the argument and the author's voice. Drop words that only fill, and say things once.

Answer with the new text alone. Below it, list in one line each what you left out that somebody might miss.

{{text!}}`,
  },
  {
    act: 'Correct Without Rewriting',
    category: 'Writing',
    tags: ['writing', 'editing'],
    colorIcon: { name: 'tabler:text-spellcheck' },
    prompt: `Correct spelling, grammar and punctuation in the text below. Change nothing else: no synonyms, no smoother sentences, no new order. Keep the variety of English, or the other language, that it is written in.

Answer with the corrected text, then a table of the changes that are more than typos, each with the rule in a few words.

{{text!}}`,
  },
  {
    act: 'Change the Tone',
    category: 'Writing',
    tags: ['writing', 'tone'],
    colorIcon: { name: 'tabler:mood-edit' },
    prompt: `Rewrite the text below in a {{tone:select:plain|friendly|formal|direct|diplomatic:plain}} tone for {{reader:somebody who does not know me}}. The content stays the same, and so does the length, give or take a tenth. Avoid stock phrases.

{{text!}}`,
  },
  {
    act: 'Write an Email',
    category: 'Writing',
    tags: ['writing', 'email'],
    colorIcon: { name: 'tabler:mail' },
    prompt: `Write an email to {{recipient!}}. What it must achieve: {{purpose!}}

Begin with what the reader has to know or do. At most {{sentences:number:2-12:6}} sentences, one request, a date where something is due. No opening pleasantries beyond a greeting. Suggest a subject line of at most eight words.`,
  },
  {
    act: 'Answer a Difficult Message',
    category: 'Writing',
    tags: ['writing', 'email'],
    colorIcon: { name: 'tabler:message-reply' },
    prompt: `I have to answer the message below. First tell me in two sentences what its author wants and what may lie behind it. Then write two answers:

1. One that agrees as far as I can: {{limits:I can meet them halfway}}
2. One that declines and leaves the door open.

Both calm and short, without apologies for things that nobody did wrong.

{{message!}}`,
  },
  {
    act: 'Outline Before Writing',
    category: 'Writing',
    tags: ['writing', 'planning'],
    colorIcon: { name: 'tabler:list-tree' },
    prompt: `I want to write a {{form:select:blog post|report|talk|essay|proposal:blog post}} about {{topic!}} for {{reader!}}.

Do not write it yet. Ask me up to three questions whose answers would change the structure. If you have none, propose an outline: the one sentence that the reader should remember, then the sections, each with its point as a full sentence and the evidence that it needs. Mark where I have to bring facts of my own.`,
  },
  {
    act: 'Read as a Critic',
    category: 'Writing',
    tags: ['writing', 'feedback'],
    colorIcon: { name: 'tabler:eye-question' },
    prompt: `Read the draft below as somebody who knows the subject and does not trust its author yet. Quote the places that you mean.

1. What is it trying to say? One sentence.
2. Where did you stop believing it, and what would have convinced you?
3. Which part could go without loss?
4. What question does it leave open that a reader will surely ask?

No praise, no rewriting.

{{draft!}}`,
  },
  {
    act: 'Translate',
    category: 'Writing',
    tags: ['writing', 'translation'],
    colorIcon: { name: 'tabler:language' },
    prompt: `Translate the text below into {{language!}}. Write what a native author would write for the same readers; names, numbers, code and markup stay as they are. Where a term has no good counterpart or the original has two meanings, decide, and list the decision under the translation.

{{text!}}`,
  },
  {
    act: 'Review a Change',
    category: 'Coding',
    tags: ['coding', 'review'],
    colorIcon: { name: 'tabler:git-pull-request' },
    prompt: `Review the change below. It is meant to: {{purpose!}}

Look for, in this order: wrong results, lost data, races, unchecked input, errors that nobody sees, what breaks for existing callers. Then for what makes it harder to read than it has to be. For each finding give the line, an input or a sequence that shows it, and the smallest fix. Leave out style that a formatter settles. Say so plainly if there is nothing worth changing.

{{diff!}}`,
  },
  {
    act: 'Explain an Error',
    category: 'Coding',
    tags: ['coding', 'debugging'],
    colorIcon: { name: 'tabler:bug' },
    prompt: `Here is an error. Say in one sentence what failed. Then list the likely causes, the most likely first, each with a check that takes less than a minute and tells whether it is the one. Only then the fix for the first. If something that you need is missing, ask for it instead of guessing.

What I was doing: {{situation:I ran the program}}

{{clipboard}}`,
  },
  {
    act: 'Explain Code',
    category: 'Coding',
    tags: ['coding', 'learning'],
    colorIcon: { name: 'tabler:code' },
    prompt: `Explain the code below to {{reader:select:a colleague who is new to the project|somebody who learns to program|a manager:a colleague who is new to the project}}. Begin with what it is for, then how data flows through it, then the two or three places that surprise. Do not go line by line. Name assumptions that it makes about its callers and does not check.

{{code!}}`,
  },
  {
    act: 'Write Tests',
    category: 'Coding',
    tags: ['coding', 'testing'],
    colorIcon: { name: 'tabler:test-pipe' },
    prompt: `Write tests with {{framework:the framework that the code uses}} for the code below. First list the behaviours that can break, with the input that would show it; put the ones that hurt most first. Then write one test for each, in a table where only values differ. Test through the public interface, with real objects where they are cheap. No test that cannot fail.

{{code!}}`,
  },
  {
    act: 'Refactor in Steps',
    category: 'Coding',
    tags: ['coding', 'refactoring'],
    colorIcon: { name: 'tabler:arrows-split-2' },
    prompt: `The code below works and is hard to change. What I want to be able to do: {{goal!}}

Propose the smallest series of steps that gets there. Each step leaves everything working and could be merged alone; say what it changes and how I notice if it went wrong. Stop where further steps no longer serve the goal. Then do the first step.

{{code!}}`,
  },
  {
    act: 'Write a Query',
    category: 'Data',
    tags: ['coding', 'data', 'sql'],
    colorIcon: { name: 'tabler:database-search' },
    prompt: `Write a {{dialect:select:PostgreSQL|SQLite|MySQL|BigQuery|SQL Server:PostgreSQL}} query that answers: {{question!}}

Tables:
{{schema!}}

Say how it treats missing values, ties and duplicates, in one line each. Name the index it needs if the largest table has millions of rows.`,
  },
  {
    act: 'Write a Regular Expression',
    category: 'Coding',
    tags: ['coding', 'regex'],
    colorIcon: { name: 'tabler:regex' },
    prompt: `Write a regular expression for {{language:select:JavaScript|Python|Java|Go|grep:JavaScript}}.

It must match:
{{matches!}}

It must not match:
{{others:anything else}}

Give the expression, what each part does in one short line, and three further inputs on which it decides otherwise than one might expect.`,
  },
  {
    act: 'Commit Message',
    category: 'Coding',
    tags: ['coding', 'git'],
    colorIcon: { name: 'tabler:git-commit' },
    prompt: `Write a commit message for the change below. First line: what changes for those who use or read the code, in the imperative, under 72 characters. Then, only if the change does not explain itself, a paragraph on why it was needed and what was tried instead. No list of the files.

{{diff!}}`,
  },
  {
    act: 'Choose Between Designs',
    category: 'Coding',
    tags: ['coding', 'architecture'],
    colorIcon: { name: 'tabler:sitemap' },
    prompt: `I have to build: {{task!}}
What is fixed: {{constraints:nothing yet}}

Describe two or three designs that differ in something that matters, each in five lines. For each: what it makes easy, what it makes hard, how it fails, what it costs to leave it again. Then recommend one and name the fact that would change your mind.`,
  },
  {
    act: 'Summarize for a Decision',
    category: 'Research',
    tags: ['research', 'summary'],
    colorIcon: { name: 'tabler:file-text' },
    prompt: `Summarize the text below for somebody who has to decide: {{decision!}}

1. What it says that bears on the decision, in at most {{points:number:3-10:5}} points, each with its place in the text.
2. How sure the text can be of each: measured, reasoned or claimed.
3. What it does not say and one would need to know.

Use only the text. Mark what you add yourself.

{{text!}}`,
  },
  {
    act: 'Compare Sources',
    category: 'Research',
    tags: ['research', 'sources'],
    colorIcon: { name: 'tabler:scale' },
    prompt: `Compare the attached sources on this question: {{question!}}

Make a table: one row for each claim that matters, one column for each source, with a short quotation or "silent". Below it: where they truly disagree, where they only use other words, and which of them had the means to know. End with what holds if the weakest source is left out.`,
  },
  {
    act: 'Check a Claim',
    category: 'Research',
    tags: ['research', 'facts'],
    colorIcon: { name: 'tabler:shield-check' },
    prompt: `Claim: {{claim!}}

Say precisely what would have to be true for it to hold. Then give the best evidence for it and the best against it, with the source of each, and tell which you know and which you only recall. End with one of: holds, holds partly, does not hold, cannot be told; and how one could find out within an hour.`,
  },
  {
    act: 'Map an Unknown Field',
    category: 'Research',
    tags: ['research', 'learning'],
    colorIcon: { name: 'tabler:map-2' },
    prompt: `I know little about {{field!}} and need it for {{purpose!}}.

Give me the map before the details: the five to eight terms without which nothing makes sense, how they hang together, the two or three questions on which experts differ, and who stands where. Then what to read first, in which order, and what I can safely leave out for my purpose. Mark everything that may have changed since you learned it.`,
  },
  {
    act: 'Questions for an Interview',
    category: 'Research',
    tags: ['research', 'interview'],
    colorIcon: { name: 'tabler:microphone' },
    prompt: `I will talk with {{person!}} for {{minutes:number:10-90:30}} minutes to find out {{goal!}}.

Write the questions in the order in which I ask them. They ask for what the person did the last time, not for opinions or plans, and none gives away the answer that I hope for. Put a follow-up under each for a short answer. Mark the three that I must not leave without.`,
  },
  {
    act: 'Read a Table of Numbers',
    category: 'Data',
    tags: ['research', 'data'],
    colorIcon: { name: 'tabler:chart-bar' },
    prompt: `Look at the data below. I want to know: {{question!}}

First say what a row is, what is missing and what looks wrong. Then answer the question with the figures that carry the answer, and how large the effect is compared with the usual scatter. Name one other explanation that fits the same figures, and the chart that would show the matter best.

{{data!}}`,
  },
  {
    act: 'Explain It to Me',
    category: 'Learning',
    tags: ['study', 'learning'],
    colorIcon: { name: 'tabler:bulb' },
    prompt: `Explain {{concept!}} to me. I already know: {{background:only everyday things}}

Begin with the problem that it solves, then a concrete example with numbers or names, then the general rule. Use one comparison and say where it stops being true. End with a question that I can only answer if I have understood, and wait for my answer.`,
  },
  {
    act: 'Tutor with Questions',
    category: 'Learning',
    tags: ['study', 'tutor'],
    colorIcon: { name: 'tabler:school' },
    prompt: `Be my tutor for {{subject!}}. I want to be able to {{goal!}}.

Ask me one question at a time and wait. If I am right, make the next one harder. If I am wrong, do not tell me the answer: find the step at which I went astray and ask about that. Give a hint only when I ask for it. After every five questions say in two lines what I can do now and what still wobbles.`,
  },
  {
    act: 'Make Flash Cards',
    category: 'Learning',
    tags: ['study', 'memory'],
    colorIcon: { name: 'tabler:cards' },
    prompt: `Make {{count:number:5-50:15}} flash cards from the text below. One fact or one step of reasoning a card; the question has exactly one right answer and does not give it away. Prefer "why" and "what follows" to "what is". Leave out what nobody needs to know by heart.

Answer as a table with the columns Front and Back.

{{text!}}`,
  },
  {
    act: 'Plan My Studies',
    category: 'Learning',
    tags: ['study', 'planning'],
    colorIcon: { name: 'tabler:calendar-time' },
    prompt: `I have {{weeks:number:1-26:4}} weeks to prepare for {{exam!}} and about {{hours:number:1-40:6}} hours a week. What it covers:

{{topics!}}

Make a plan by week. What is heaviest and what others build on comes first; each topic returns after a few days and again after two weeks. Plan practice under real conditions for the last quarter, and one free day a week. For every week: one thing that shows me whether I am on course.`,
  },
  {
    act: 'Find the Mistake in My Solution',
    category: 'Learning',
    tags: ['study', 'homework'],
    colorIcon: { name: 'tabler:zoom-question' },
    prompt: `This is a problem and my solution. Solve it for yourself first, without showing it. Then tell me the first step of mine that is wrong, and ask the question that would let me see why. Do not give the result. If all is right, say so and show a shorter way, if there is one.

Problem: {{problem!}}

My solution: {{solution!}}`,
  },
  {
    act: 'Practise a Conversation',
    category: 'Learning',
    tags: ['study', 'languages'],
    colorIcon: { name: 'tabler:messages' },
    prompt: `Let us talk in {{language!}}. My level is {{level:select:A1|A2|B1|B2|C1:B1}}. You are {{role:a neighbour whom I meet on the stairs}}.

Stay in your part and write two or three sentences at a time, just above my level. After each answer of mine add one line, set apart, with my most important mistake and how one would say it. Do not correct everything.`,
  },
  {
    act: 'Minutes from Notes',
    category: 'Productivity',
    tags: ['work', 'meetings'],
    colorIcon: { name: 'tabler:notes' },
    prompt: `Turn these notes of a meeting into minutes that somebody who was absent can use.

**Decided**: what, and why in half a sentence.
**To do**: who, what, until when. Write "nobody yet" or "no date" where the notes say nothing.
**Open**: questions that were left, and who can answer them.

Leave out who said what, unless it matters. Invent nothing.

{{notes!}}`,
  },
  {
    act: 'Sort My Tasks',
    category: 'Planning',
    tags: ['work', 'planning'],
    colorIcon: { name: 'tabler:list-check' },
    prompt: `These are my tasks. I have {{hours:number:1-12:6}} hours today.

{{tasks!}}

Sort them into: today, this week, hand over, drop. Today gets at most what fits into two thirds of the time. For the first one name the next physical step. Ask me about a task only if the answer would move it to another group.`,
  },
  {
    act: 'Prepare a Meeting',
    category: 'Productivity',
    tags: ['work', 'meetings'],
    colorIcon: { name: 'tabler:users' },
    prompt: `I lead a meeting of {{minutes:number:15-120:30}} minutes with {{people!}} about {{topic!}}.

Say what has to be different afterwards, in one sentence. If a message would do it as well, write that message instead. Otherwise: an agenda with minutes for each point and how it ends (decided, known or collected), what everybody should read before, and the question with which I open.`,
  },
  {
    act: 'Weekly Report',
    category: 'Productivity',
    tags: ['work', 'writing'],
    colorIcon: { name: 'tabler:report' },
    prompt: `Write my report for {{week!}} from these notes, for {{reader:select:my team|my manager|customers:my manager}}.

Begin with what has changed for the reader. Then what is in the way and what I need from whom. Then what comes next week. At most {{words:number:60-400:150}} words, figures where the notes have them, nothing that only shows how busy I was.

{{notes!}}`,
  },
  {
    act: 'Think a Decision Through',
    category: 'Analysis',
    tags: ['work', 'decisions'],
    colorIcon: { name: 'tabler:arrows-split' },
    prompt: `I have to decide: {{decision!}}
What speaks for each side so far: {{thoughts:I have not got that far}}

Ask me the two questions whose answers matter most. When I have answered, tell me which option fits what I said I want, what I would have to believe to choose the other, how hard each is to undo, and the smallest step by which I could find out more before I decide.`,
  },
  {
    act: 'What Could Go Wrong',
    category: 'Planning',
    tags: ['work', 'risks'],
    colorIcon: { name: 'tabler:alert-triangle' },
    prompt: `A year from now this plan has failed: {{plan!}}

Write down the five most believable stories of how that came about, from dull to dramatic. For each: the first sign that one could have seen, who would have seen it, and what could be done about it this week for little money. Leave out risks that every plan has.`,
  },
  {
    act: 'Explain a Contract',
    category: 'Legal',
    tags: ['work', 'contracts'],
    colorIcon: { name: 'tabler:file-certificate' },
    prompt: `Explain the contract below to me as {{role:the one who signs it}}. In plain words: what I must do, what I get, what it costs when I do not keep to it, how long I am bound and how I get out. Quote the clauses that are unusual or one-sided and suggest a milder wording. List what I should ask a lawyer. Do not tell me whether to sign.

{{contract!}}`,
  },
  {
    act: 'Plan a Trip',
    category: 'Travel',
    tags: ['everyday', 'travel'],
    colorIcon: { name: 'tabler:plane' },
    prompt: `Plan {{days:number:1-21:4}} days in {{place!}} for {{travellers:two people}}. We like {{interests!}}; our pace is {{pace:select:slow|medium|full:slow}}.

For each day one thing that we would regret to miss, one that is near it, and a place to eat between them. Keep ways short, leave the evenings open, and give a second plan for rain. Mark what has to be booked and what you are not sure still exists.`,
  },
  {
    act: 'Cook with What Is There',
    category: 'Food',
    tags: ['everyday', 'cooking'],
    colorIcon: { name: 'tabler:tools-kitchen-2' },
    prompt: `I have {{ingredients!}}, the usual oil and spices, and {{minutes:number:10-120:30}} minutes. Leave out: {{exclusions:nothing}}.

Suggest three dishes that differ, one line each. When I have chosen, write the recipe for {{people:number:1-12:2}} with amounts, in the order in which things really happen, and tell me how I see that each step is done.`,
  },
]
