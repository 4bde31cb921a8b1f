/*
 * Runs the update check, then the unit tests, in one Wine session that is closed even after an
 * error; an argument can select one.
 */
import { checkUnits } from './units.ts';
import { checkUpdate } from './update.ts';
import { openWine } from './wine.ts';

const [only] = process.argv.slice(2);
const wine = await openWine();
try {
  if (only !== 'units') await checkUpdate(wine);
  if (only !== 'update' && !(await checkUnits(wine))) process.exitCode = 1;
} catch (error) {
  console.error(error);
  console.error(`What the programs under Wine printed:\n${(await wine.log()).slice(-5000)}`);
  process.exitCode = 1;
} finally {
  await wine.close();
}
