<?xml version="1.0" encoding="UTF-8"?>
<!-- Makes a page of metadata: each element by its name, its text beside it, what it holds below it. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:output method="html" encoding="UTF-8" indent="yes"/>

  <xsl:template match="/">
    <html>
      <head>
        <title><xsl:value-of select="//resTitle | //title"/></title>
        <style>body { font-family: sans-serif; max-width: 50em; margin: 2em auto } dd { margin-bottom: .5em }</style>
      </head>
      <body><dl><xsl:apply-templates select="*/*"/></dl></body>
    </html>
  </xsl:template>

  <xsl:template match="*">
    <dt><b><xsl:value-of select="name()"/></b></dt>
    <dd>
      <xsl:value-of select="text()[normalize-space()]"/>
      <xsl:if test="*"><dl><xsl:apply-templates select="*"/></dl></xsl:if>
    </dd>
  </xsl:template>
</xsl:stylesheet>
