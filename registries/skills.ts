/*
 * Holds the ready-made skills as plain data: each is a folder name, a description and a Markdown
 * text of instructions, put together by one small helper when the module loads. The descriptions
 * begin with "Use when" or "Use before" and name the situations that call for the skill, while the
 * instructions give the steps and what to hand over at the end. The set of hashes is the
 * counterpart of the list: it speaks of skills that have left it, and is empty at present. Nothing
 * here touches the disk; both exports are only values for other modules to import.
 */
import type { SkillText } from '#shared/skills/skillMd.ts'

/** `skillId` is the name of its folder. */
export interface BuiltInSkill extends SkillText { skillId: string }

/**
 * Uses the folder name as the name too, so that the two cannot drift apart: 'review-a-change'
 * becomes both skillId and name. The instructions are template literals and are kept exactly as
 * typed. Their lines start at the left margin because indentation would become part of the
 * Markdown, where four spaces make a code block, as is wanted for the answer pattern in
 * 'review-a-change'. A backtick within the text has to be escaped, as around file:line in
 * 'explain-a-codebase', or it would end the literal early; the same goes for a dollar sign before
 * a brace, which would start an expression.
 */
const skill = (skillId: string, description: string, instructions: string): BuiltInSkill => ({ skillId, name: skillId, description, instructions })

/** Skills that everybody has. They start disabled; what the user changes in them stays. */
export const builtInSkills: BuiltInSkill[] = [
  skill('review-a-change', 'Use when asked to review a diff, a commit or a pull request. Finds what would break, and says it in the order of its weight.', `# Review a change

1. Read the description first, then the whole diff. Say in one sentence what the change is for. If you cannot, ask.
2. Open the files around the changed lines: the callers, the tests, and what else uses the same data.
3. Look for, in this order:
   - wrong results: conditions turned round, limits off by one, values that may be missing, errors that nobody sees
   - lost or leaked data: deletions, migrations, secrets in logs, input that reaches a query, a path or a command
   - things that happen at the same time: two requests, a double click, a restart in the middle
   - what the tests would not notice if it broke tomorrow
4. Try to prove each finding wrong before you write it down. Leave out what you cannot support with a line of code.

## Answer

One entry for each finding, the worst first:

    file:line - what happens, and when - what to do instead

Leave out matters of taste. When you found nothing, say so, and name what you have checked.`),

  skill('find-the-cause', 'Use when something fails and the reason is unknown: an error, a failing test, a wrong value, a program that hangs or is slow.', `# Find the cause

Do not change anything before you can explain the failure.

1. **Reproduce it.** Find the shortest command or input that fails every time. When it fails only sometimes, find out how often, and run it that often from now on.
2. **Read the whole message**, also the lines above the last one. Open the file and line that it names.
3. **Halve the distance.** Take the path from the input to the wrong result, look at the value in the middle, and go on with the half that holds the fault. For something that used to work, halve the history instead.
4. **Write down one guess** and what you would see if it were true. Look. Cross it out or keep it. Never test two guesses at once.
5. **Explain it.** The cause is found when it explains everything that was seen, including why it did not fail before.
6. Repair the cause, not the place where it showed. Add a test that fails without the repair.
7. Search for the same mistake elsewhere.

Finish with three lines: what happened, why, and what keeps it from coming back.`),

  skill('commit-in-steps', 'Use before committing work, or when one large change has to become several commits that can be read and reverted one by one.', `# Commit in steps

1. Look at everything that changed, new files included. Name the separate reasons for which lines changed.
2. Make one commit for each reason. Renames and formatting go first and alone, since they hide everything else.
3. Each commit has to build and pass its tests by itself.
4. Leave out: debug output, commented code, generated files, secrets, and files that the project ignores on purpose.
5. Follow the messages that the project already has (look at the last twenty). Without a clear habit:
   - first line: what changes for those who use the code, as an order, below 72 characters
   - then, only when it is not obvious, why it was needed and what else was tried

Show the planned commits as a list and wait for a yes before you rewrite anything that was already shared.`),

  skill('explain-a-codebase', 'Use when somebody is new to a repository, or asks how something works, where something is done, or what a change would touch.', `# Explain a codebase

Answer from the code and not from names or documents, which may be out of date.

1. Find the entry points: what is started, what is called from outside, what runs on a schedule.
2. Follow one real request or action from its start to its end. Note each file that it passes.
3. Note where the data lives, who writes it, and what is sent elsewhere.
4. Find the places that are unlike the rest. They are usually what a newcomer has to know.

## Answer

- one paragraph: what this is, and who uses it
- the path of the action that you followed, as a list of \`file:line\` with half a sentence each
- where to begin for the three most likely tasks
- what you did not look at

Keep it to one page. Offer to go deeper, and name where.`),

  skill('refactor-safely', 'Use when code has to be restructured, renamed, split or moved while it keeps doing exactly what it does.', `# Refactor safely

Behaviour stays the same, or it is not a refactoring.

1. Say what will be easier afterwards. If you cannot, stop.
2. Run the tests. Where the code to be changed has none, write a few that hold its present behaviour, odd cases included.
3. Go in steps that each take minutes: rename, extract, move, inline. Run the tests after every one.
4. Never mix in a repair or a feature. Write down what you notice, and hand it over at the end.
5. Search for uses that tools do not see: names in strings, configuration, templates, documentation, other repositories.
6. Delete what is no longer used, in the same change.

Finish with the list of what moved where, and what you noticed on the way.`),

  skill('clean-a-table', 'Use when a CSV file, a spreadsheet or an export has to be checked, cleaned or brought into another form.', `# Clean a table

Never write to the original. Work with a script, so that every step can be repeated.

1. Look before you touch: number of rows and columns, types, missing values, the first and last rows, twenty from the middle.
2. Check encoding, separator, decimal sign, and whether codes with leading zeros became numbers.
3. Ask for the meaning of a column when it changes the result. Do not guess units, time zones or what an empty cell stands for.
4. Change one thing at a time, and count the rows before and after. A join that adds rows is a mistake until it is explained.
5. Put rows that you cannot repair into a file of their own, with the reason. Never drop them silently.

Finish with: rows in, rows out, rows set aside, what was changed in each column, and the command that does it again.`),
]

/** SHA-256 of the files of built-in skills that are no longer shipped: unchanged copies are taken back. */
export const retiredSkillHashes: ReadonlySet<string> = new Set()
