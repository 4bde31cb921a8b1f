// Stand-ins for the system's own programs (choosers, message boxes, the browser), so that a test can answer them and see what
// was opened. They come first in the program's PATH, so it starts them instead of the real ones.
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Asked {
  program: string;
  args: string[];
  title: string;
  text: string;
  /** Buttons of a message box. */
  buttons: string[];
}

export interface Desktop {
  readonly path: string;
  /**
   * Answers the next dialogs whose title or text contains `about`, with the path to choose or the button to press.
   * An empty answer closes the dialog. Dialogs without an answer are closed too.
   */
  answer(about: string, answer: string): void;
  /** Every dialog so far. */
  asked(): Asked[];
  /** What the program has opened with `xdg-open`: folders, files, web addresses. */
  opened(): string[];
}

const script = `#!${process.execPath}
const { appendFileSync, readFileSync } = require('node:fs');
const { basename, join } = require('node:path');
const folder = process.env.DAVEDU_TEST_DESKTOP;
const program = basename(process.argv[1]);
const args = process.argv.slice(2);
appendFileSync(join(folder, 'calls.jsonl'), JSON.stringify({ program, args }) + '\\n');
if (program !== 'zenity') process.exit(0);
const about = args.filter(one => /^--(title|text)=/.test(one)).join(' ');
const answers = readFileSync(join(folder, 'answers.jsonl'), 'utf8').split('\\n').filter(Boolean).map(line => JSON.parse(line));
const found = answers.findLast(answer => about.includes(answer.about));
if (!found || !found.answer) process.exit(1);
process.stdout.write(found.answer + '\\n');
`;

/** Programs whose calls no test looks at. They add the program to the desktop's menu, and keep the computer awake. */
const IGNORED_PROGRAMS = ['xdg-icon-resource', 'xdg-desktop-menu', 'systemd-inhibit'];

export function fakeDesktop(folder: string): Desktop {
  mkdirSync(folder, { recursive: true });
  const add = (name: string, content: string) => writeFileSync(join(folder, name), content, { mode: 0o755 });
  for (const name of ['zenity', 'xdg-open', 'gdbus']) add(name, script);
  for (const name of IGNORED_PROGRAMS) add(name, '#!/bin/sh\n');
  const answers = join(folder, 'answers.jsonl');
  const calls = join(folder, 'calls.jsonl');
  writeFileSync(answers, '');
  writeFileSync(calls, '');
  const read = () =>
    readFileSync(calls, 'utf8')
      .split('\n')
      .filter(Boolean)
      .map(line => JSON.parse(line) as { program: string; args: string[] });
  const value = (args: string[], name: string) => args.find(one => one.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '';
  return {
    path: folder,
    answer: (about, answer) => appendFileSync(answers, `${JSON.stringify({ about, answer })}\n`),
    asked: () =>
      read()
        .filter(({ program }) => program === 'zenity')
        .map(({ program, args }) => ({
          program,
          args,
          title: value(args, 'title'),
          text: value(args, 'text'),
          buttons: args.filter(one => one.startsWith('--extra-button=')).map(one => one.slice(15)),
        })),
    opened: () =>
      read()
        .filter(({ program }) => program === 'xdg-open')
        .map(({ args }) => args[0] ?? ''),
  };
}
