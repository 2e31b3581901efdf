/*
 * Rearranges the blocks of a finished bill document to follow a merchant template and swaps label
 * texts on the way. The template's list drives the walk: an entry finds its block in the document
 * by kind, and the block passes through `applyLabelOverrides` only when the entry has labels.
 * Results are new objects built by spreading, so the document passed in stays as it was and
 * amounts are carried over untouched.
 */
import type { PrintDocument, PrintDocumentBlock } from '../documents/bill-document.ts';
import { getBlock, type SemanticLabel } from '../documents/values.ts';
import { bilingualLabel } from '../documents/wording.ts';
import type { MerchantTemplatePayload, TemplateLabels } from './merchant-template.ts';

/** Selects, orders and relabels the blocks that a bill already holds. It never adds a block, a row or an amount. */
export function applyMerchantTemplate(document: PrintDocument, payload: MerchantTemplatePayload): PrintDocument {
  // The entry order becomes the print order. An empty array makes `flatMap` drop an entry, which
  // covers both a hidden block and one that this bill lacks.
  const blocks = payload.blocks.flatMap(({ kind, visible, labels }) => {
    // Only an explicit `false` hides a block; an absent `visible` shows it.
    const block = visible === false ? undefined : getBlock(document, kind);
    if (!block) return [];
    return [labels ? applyLabelOverrides(block, labels) : block];
  });
  return { ...document, blocks };
}

/** The literal replaces the label's text in each language that the label had. */
function replaced(label: SemanticLabel, literal: string | undefined): SemanticLabel {
  // Compares with `undefined` because an empty literal is a valid replacement that blanks the
  // label.
  if (literal === undefined) return label;
  const secondary = label.secondary === undefined ? undefined : literal;
  return bilingualLabel({ primary: literal, secondary }, label.conceptId);
}

/**
 * `Row` is generic so that the other fields of a row, such as its amount, keep their types and
 * values.
 */
function relabelled<Row extends { readonly label: SemanticLabel }>(row: Row, literal: string | undefined): Row {
  return { ...row, label: replaced(row.label, literal) };
}

function applyLabelOverrides(block: PrintDocumentBlock, labels: TemplateLabels): PrintDocumentBlock {
  switch (block.kind) {
    case 'document-meta':
      return {
        ...block,
        title: replaced(block.title, labels.title),
        invoiceNumberLabel: replaced(block.invoiceNumberLabel, labels.invoiceNumber),
      };
    case 'item-table':
      return {
        ...block,
        header: {
          ...block.header,
          item: replaced(block.header.item, labels.item),
          quantity: replaced(block.header.quantity, labels.quantity),
          amount: replaced(block.header.amount, labels.amount),
        },
        noteLabel: replaced(block.noteLabel, labels.note),
      };
    // Optional rows are guarded with `&&`: a `null` discount stays `null` even when the template
    // has a text for it.
    case 'totals':
      return {
        ...block,
        subtotal: relabelled(block.subtotal, labels.subtotal),
        discount: block.discount && relabelled(block.discount, labels.discount),
        tax: block.tax && relabelled(block.tax, labels.tax),
        grandTotal: relabelled(block.grandTotal, labels.grandTotal),
        pointsRedeemed: block.pointsRedeemed && relabelled(block.pointsRedeemed, labels.pointsRedeemed),
        pointsEarned: block.pointsEarned && relabelled(block.pointsEarned, labels.pointsEarned),
        pointsBalance: block.pointsBalance && relabelled(block.pointsBalance, labels.pointsBalance),
      };
    case 'message':
      return {
        ...block,
        reprintBanner: block.reprintBanner && replaced(block.reprintBanner, labels.reprintBanner),
        onlineOrderBanner: block.onlineOrderBanner && relabelled(block.onlineOrderBanner, labels.onlineOrderBanner),
        thankYou: block.thankYou && replaced(block.thankYou, labels.thankYou),
      };
    // The remaining kinds have no replaceable labels, so they pass through as the same object.
    default:
      return block;
  }
}
