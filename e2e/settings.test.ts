import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

afterEach(endAll);

/** The next login needs these as they are. */
const KEPT_FIELDS = ['XMPP домен', 'WebSocket URL'];

it('keeps every choice of every section over a restart', async () => {
  const { chromiumFlags: flags } = await startServer(['mama']);
  const app = launch({ flags });
  const page = await app.page();
  await logInAsNew(page, 'mama', 'secret');
  const before = await visitSections(page, read);
  await visitSections(page, change);
  const chosen = await visitSections(page, read);
  expect(await app.quit()).toBe(0);

  const again = await launch({ home: app.home, flags }).page();
  expect(await visitSections(again, read)).toEqual(chosen);
  const unchanged = Object.entries(chosen).flatMap(([section, controls]) =>
    Object.keys(controls).filter((name) => controls[name] === before[section]?.[name]),
  );
  expect(unchanged).toEqual(KEPT_FIELDS);
});

async function visitSections<Found>(page: Page, visit: (page: Page) => Promise<Found>) {
  const settings = page.getByRole('dialog', { name: 'Параметры' });
  if (!(await settings.isVisible())) {
    await page.getByRole('button', { name: /паспорт$/ }).click(LIMIT);
    await page.getByRole('button', { name: 'Параметры', exact: true }).click(LIMIT);
  }
  const found: Record<string, Found> = {};
  const sections = page.getByRole('navigation', { name: 'Разделы параметров' });
  for (const button of await sections.getByRole('button').all()) {
    await button.click();
    found[await button.innerText()] = await visit(page);
  }
  return found;
}

/** What each control of the open section shows, by its name. */
function read(page: Page): Promise<Record<string, string>> {
  return page.locator('.settings-page').evaluate((section) => {
    const shown: Record<string, string> = {};
    const nameOf = (element: Element) =>
      element.getAttribute('aria-label') ??
      element.closest('label')?.querySelector('b')?.textContent;
    for (const control of section.querySelectorAll('[role=switch]')) {
      shown[`${nameOf(control)}`] = `${control.getAttribute('aria-checked')}`;
    }
    for (const group of section.querySelectorAll('fieldset')) {
      const chosen = group.querySelector('[aria-pressed=true], label:has(:checked)');
      if (chosen) shown[`${nameOf(group)}`] = chosen.ariaLabel ?? `${chosen.textContent}`;
    }
    const fields = 'input:not([type=radio]):not([type=checkbox]), select';
    for (const field of section.querySelectorAll<HTMLInputElement>(fields)) {
      shown[nameOf(field) ?? `${field.closest('label')?.textContent}`] = field.value;
    }
    return shown;
  });
}

/** Changes every control of the open section as a user would. */
async function change(page: Page): Promise<void> {
  const section = page.locator('.settings-page');
  for (const group of await section.locator('fieldset').all()) {
    const other = group.locator('[aria-pressed=false], label:not(:has(:checked))');
    await other.last().click();
  }
  for (const field of await section.getByRole('textbox').all()) {
    const row = (await field.locator('xpath=ancestor::label').innerText()).split('\n')[0] ?? '';
    if (!KEPT_FIELDS.includes(row)) await field.fill('123:trial');
  }
  for (const slider of await section.getByRole('slider').all()) await slider.fill('20');
  for (const list of await section.getByRole('combobox').all())
    await list.selectOption({ index: 1 });
  // Last, because other choices end with some of them.
  for (const control of await section.getByRole('switch').all()) await control.click();
}
